'use strict';

// Calls with sound, one after the other, that end at any stage. CALLS=200 makes more of them.

const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { setTimeout: pause } = require('node:timers/promises');
const { Service } = require('./service.js');

const [NONE, RINGS, ACTIVE] = [0, 3, 6];
const CALLS = Number(process.env.CALLS ?? 24);

/** How far a call gets before somebody hangs up. */
const STAGES = {
  'nobody has heard of it': async () => {},
  'it rings': (caller, callee) => callee.untilState(RINGS),
  'it is just answered': async (caller, callee) => {
    await callee.untilState(RINGS);
    callee.run('acceptCall', true, false).catch(() => {});
  },
  'the callee is in it': async (caller, callee) => {
    await callee.untilState(RINGS);
    await callee.run('acceptCall', true, false);
    await callee.untilState(ACTIVE);
  },
  'both are in it': async (caller, callee) => {
    await STAGES['the callee is in it'](caller, callee);
    await caller.untilState(ACTIVE);
  },
  'they talk': async (caller, callee) => {
    await STAGES['both are in it'](caller, callee);
    await pause(300);
  },
};

/** What an engine's process has: how many threads and open files. */
const possessions = ({ process: { pid } }) => (
  ['task', 'fd'].map((kind) => fs.readdirSync(`/proc/${pid}/${kind}`).length));

test('calls that end at any stage leave nothing behind', { timeout: 20000 + 5000 * CALLS }, async () => {
  const service = await Service.start();
  const hosts = [service.join(1001), service.join(1002)];
  const stages = Object.values(STAGES);
  let usual;
  try {
    for (let i = 0; i < CALLS; i++) {
      const [caller, callee] = i % 4 < 2 ? hosts : [...hosts].reverse();
      await caller.startCall(`C${i}`, [callee]);
      await stages[i % stages.length](caller, callee);
      await hosts[i % 2].run('end', true);
      await hosts[1 - i % 2].run('end', true);
      await Promise.all(hosts.map((host) => host.untilState(NONE)));
      if (i === CALLS >> 1)
        usual = hosts.map(possessions);
    }
    const hasMore = (host, i) => possessions(host).some((count, kind) => count > usual[i][kind]);
    for (let i = 0; i < 50 && hosts.some(hasMore); i++)
      await pause(100);  // the last call may still give things back
    assert.ok(!hosts.some(hasMore), `${JSON.stringify(hosts.map(possessions))} are more than ${JSON.stringify(usual)}`);
  } finally {
    await service.close();
  }
});
