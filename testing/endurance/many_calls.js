'use strict';

// Calls one after the other, some at the same time, that end at any stage, on good networks and on bad ones.

const { setTimeout: pause } = require('node:timers/promises');
const { Person } = require('../service/people.js');
const { untilTheyHear } = require('./hearing.js');

const [RINGS, ACTIVE] = [3, 6];

const GONE = { loss: 1 };
const OVER_RELAY = { options: { disable_p2p: 1 } };

/** The network of the two who call each other. What the service carries takes up to `late` ms more. */
const NETWORKS = [
  { name: 'a good network' },
  { name: 'losses', conditions: { loss: 0.1, delay: 30 }, late: 50 },
  { name: 'long delays', conditions: { delay: 200, jitter: 100 }, late: 200 },
  { name: 'a narrow network', conditions: { rate: 60000, delay: 40 }, late: 100 },
];

/** What the people's microphones and speakers are like. */
const DEVICES = [
  '',
  'clock_error 0.0003',
  'clock_error -0.0003 lost_period 100',
  'opening 1200',
  'failing_starts 2',
  'stall_period 10000 stall 700',
  'echo 120',
];

/** How far a call gets before somebody hangs up. Each gets { caller, callee, withVideo, setNetwork }. */
const STAGES = {
  'nobody has heard of it': async () => {},
  'it rings': ({ callee }) => callee.host.untilState(RINGS),
  'it is turned down': async ({ callee }) => {
    await callee.host.untilState(RINGS);
    await callee.host.run('rejectCall');
  },
  'it is just answered': async ({ callee, withVideo }) => {
    await callee.host.untilState(RINGS);
    callee.host.run('acceptCall', true, withVideo).catch(() => {});
  },
  'the callee is in it': async ({ callee, withVideo }) => {
    await callee.host.untilState(RINGS);
    await callee.host.run('acceptCall', true, withVideo);
    await callee.host.untilState(ACTIVE);
  },
  'both are in it': async (call) => {
    await STAGES['the callee is in it'](call);
    await call.caller.host.untilState(ACTIVE);
  },
  'they talk': async (call) => {
    await STAGES['both are in it'](call);
    await untilTheyHear([call.caller, call.callee]);
  },
  'their network is gone': async (call) => {
    await STAGES['both are in it'](call);
    await call.setNetwork(GONE);
    await pause(1000);
  },
};

const pick = (list, number) => list[number % list.length];

/** One call, until both are free again. */
async function makeCall(service, number, [caller, callee]) {
  const network = pick(NETWORKS, Math.floor(number / Object.keys(STAGES).length));
  const [stage, goAsFarAsThat] = pick(Object.entries(STAGES), number);
  const withVideo = number % 3 === 0;
  const people = [caller, callee];
  const setNetwork = async (conditions) => {
    for (const { user } of people)
      for (const way of ['in', 'out'])
        await service.relay.setNetwork(way, conditions, `${user}:0`);
  };
  people.forEach(({ user }) => service.late.set(`${user}:0`, network.late ?? 0));
  try {
    await setNetwork(network.conditions ?? {});
    await caller.host.startCall(`C${number}`, [callee.host], withVideo);
    await goAsFarAsThat({ caller, callee, withVideo, setNetwork });
  } catch (error) {
    error.message = `call ${number} on ${network.name}, until ${stage}: ${error.message}`;
    throw error;
  } finally {
    const [first, second] = number % 2 === 0 ? people : [callee, caller];
    await first.host.run('end', true);
    await pause(2 * (network.late ?? 0));  // who hasn't heard of the call by then never does
    await second.host.run('end', true);
    await Promise.all(people.map(({ host }) => host.untilFree()));
  }
}

/** With so many engines, each of which has many calls. From time to time all are idle, and then nothing may have grown. */
async function manyCalls({ service, ledger, calls, people: count, parts = 20 }) {
  service.late = new Map();
  service.route = ({ to }) => [Math.random() * (service.late.get(to) ?? 0)];
  const people = Person.gather(service, count, (number) => ({ HABITS: pick(DEVICES, number) }));
  const hosts = people.map(({ host }) => host);
  const free = [...people];
  let number = 0;
  const goOnTo = async (last) => {
    while (number < last) {
      const own = number++;
      // Who was free for longest calls somebody by chance.
      const pair = [free.shift(), ...free.splice(Math.floor(Math.random() * free.length), 1)];
      await makeCall(service, own, pair).catch(({ message }) => ledger.fault(message));
      free.push(...pair);
    }
  };
  for (let part = 1; part <= parts; part++) {
    const isOverRelay = part % 2 === 0;
    service.setParameters(isOverRelay ? OVER_RELAY : {});
    await Promise.all(Array.from({ length: count / 2 }, () => goOnTo(Math.ceil(calls * part / parts))));
    await pause(1000);
    await ledger.note(hosts, `idle after ${number} calls`);
  }
  await ledger.checkIdle(hosts, ledger.looks[parts >> 2]);
}

module.exports = { manyCalls };
