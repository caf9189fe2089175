'use strict';

// One call between two engines, as it happens.

const { Service } = require('./service.js');

const STATE_CHANGED = 16;
const [RINGS, ACTIVE, OVER] = [3, 6, 0];
const STATES = {
  1: 'calls',
  2: 'hears that it rings there',
  3: 'has a call that rings',
  4: 'has answered',
  5: 'is answered',
  6: 'is in the call',
  0: 'is free again',
};

// Both columns fit in 80.
const COLUMN = 31;
const ARROW = 6;
let began;

function show(isCaller, text, arrow = '') {
  const time = ((Date.now() - began) / 1000).toFixed(2).padStart(6);
  const [left, right] = isCaller ? [text, ''] : ['', text];
  console.log(`${time}  ${left.padEnd(COLUMN)}${arrow.padEnd(ARROW)}${right}`.trimEnd());
}

/** What the add-on tells the application. */
function follow(host, isCaller) {
  host.on('event', (id, payload, info, name) => {
    if (id === STATE_CHANGED)
      show(isCaller, `* ${STATES[payload.call_state]}`);
    else
      show(isCaller, `  ${name.replace('EVENT: ', '').toLowerCase()}`);
  });
  host.on('stanza', (callId, target, [tag]) => show(isCaller, `  sends: ${tag}`, isCaller ? '--->' : '<---'));
}

async function main() {
  const service = await Service.start();
  const caller = service.join(1001);
  const callee = service.join(1002);
  service.on('refusal', ({ tag, to, status }) => {
    throw new Error(`the engine of ${to} refuses the stanza "${tag}" (status ${status})`);
  });
  follow(caller, true);
  follow(callee, false);

  console.log(`
One user calls another. Each has an engine in a process of its own, and a
stand-in for the messaging service carries what they send. Lines with * tell how
the call stands, those with > what a user does, and the others what an engine
reports.
`);
  console.log(`  secs  ${'caller'.padEnd(COLUMN + ARROW)}callee`);

  began = Date.now();
  await caller.startCall('C1', [callee]);
  await callee.untilState(RINGS);
  await pause(1000);
  show(false, '> answers');
  await callee.run('acceptCall', true, false);
  await Promise.all([caller.untilState(ACTIVE), callee.untilState(ACTIVE)]);
  await pause(2000);
  show(true, '> hangs up');
  await caller.run('end', true);
  await Promise.all([caller.untilState(OVER), callee.untilState(OVER)]);
  await service.close();
  console.log('\nThe call is over, as it should be.');
}

const pause = (milliseconds) => new Promise((resolve) => { setTimeout(resolve, milliseconds); });

process.stdout.on('error', () => process.exit(1));  // whoever read this has gone
process.on('uncaughtException', (error) => {
  console.error(`\nThe call failed: ${error.message}`);
  process.exit(1);
});
main();
