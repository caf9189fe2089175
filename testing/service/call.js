'use strict';

// One call between two engines, as it happens.

const fs = require('node:fs');
const path = require('node:path');
const { parseArgs } = require('node:util');
const { Service } = require('./service.js');
const { CONDITIONS, readConditions } = require('./conditions.js');
const sound = require('./sound.js');

const USAGE = `./dev call [SOUND.wav] [--loss PERCENT] [--delay MS] [--jitter MS] [--bandwidth KBIT]
./dev call devices
./dev call --video [--seconds N] [the same options]
./dev call --people N [video] [SETTINGS]

Lets two engines call each other. Each says a sentence into its microphone; the
caller says what lies in the WAV file when one is named. What each side heard
stays behind as a WAV file.

The options make the network worse, in both directions:

  --loss 10         a tenth of all packets is lost
  --delay 100       each packet needs 100 ms more
  --jitter 50       and up to 50 ms more than the others
  --bandwidth 100   no more than 100 kbit/s get through

With "devices", both use the microphone, speaker and camera of this computer.
With --video, both see each other; a still and a film of what each saw stay behind.
With --people, N engines talk in one call; SETTINGS are the service's, in JSON.`;
const FOLDER = path.join(__dirname, '../../build/call');

const [DIRECT_PATH, STATE_CHANGED] = [14, 16];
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
  host.on('log', (line) => console.log(`${isCaller ? 'caller' : 'callee'}  ${line.trimEnd()}`));
  host.on('stanza', (callId, target, stanza) => (
    show(isCaller, `  sends: ${stanza[0]}${latencies(stanza)}`, isCaller ? '--->' : '<---')));
}

/** What a datagram needs to the relays and back, as a stanza tells. */
function latencies([tag, , content]) {
  const MILLISECONDS = 0xFFFFFF;
  const values = tag === 'relaylatency' ? content.map(([, { latency }]) => Number(latency) & MILLISECONDS) : [];
  return values.map((value) => (value === MILLISECONDS >> 1 ? ', none yet' : `, ${value} ms`)).join('');
}

function tellWay(host) {
  const isDirect = host.events.some(({ id }) => id === DIRECT_PATH);
  console.log(`The sound went ${isDirect ? 'directly from one to the other' : 'over the relay'}.`);
}

/** Both say something, and hear the other side. */
async function speak(sides, file) {
  const sentences = [file ? sound.readWav(file) : sound.sentence(0), sound.sentence(1)];
  for (const [i, { isCaller, folder }] of sides.entries()) {
    show(isCaller, '> speaks');
    await sound.say(folder, sentences[i]);
    await pause(1000);
  }
}

function tellWhatWasHeard(sides) {
  for (const [i, { name, folder }] of sides.entries()) {
    const heard = path.join(folder, 'heard.wav');
    const { first, delay, lost } = sound.compare(path.join(sides[1 - i].folder, 'said.wav'), heard);
    const result = delay === null
      ? 'heard nothing of it'
      : `heard the first word at ${(first / 1000).toFixed(2)} s, ${delay} ms after it was said; ` +
        `${Math.round(100 * lost)} % of the sound was lost or spoilt`;
    console.log(`The ${name} ${result}.\n  ${path.relative(process.cwd(), heard)}`);
  }
}

async function main() {
  const options = Object.fromEntries(Object.keys(CONDITIONS).map((name) => [name, { type: 'string' }]));
  const { values, positionals: [file] } = parseArgs({
    allowPositionals: true,
    options: { ...options, help: { type: 'boolean' } },
  });
  if (values.help) {
    console.log(USAGE);
    return;
  }
  const conditions = readConditions(values);
  const isBad = Object.keys(conditions).length > 0;
  // The direct path between two engines on one computer is always good.
  const service = await Service.start(isBad ? { settings: { options: { disable_p2p: 1 } } } : {});
  if (isBad)
    await service.relay.setNetwork('out', conditions);

  const hasSound = process.env.KOVOIP === undefined;
  fs.rmSync(FOLDER, { recursive: true, force: true });
  const sides = ['caller', 'callee'].map((name) => (
    { name, isCaller: name === 'caller', folder: path.join(FOLDER, name) }));
  began = Date.now();
  const [caller, callee] = sides.map(({ folder }, i) => {
    fs.mkdirSync(folder, { recursive: true });
    return service.join(1001 + i, 0, hasSound ? { SOUND: folder, BEGAN: `${began}` } : {});
  });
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

  await caller.startCall('C1', [callee]);
  await callee.untilState(RINGS);
  await pause(1000);
  show(false, '> answers');
  await callee.run('acceptCall', true, false);
  await Promise.all([caller.untilState(ACTIVE), callee.untilState(ACTIVE)]);
  if (hasSound)
    await speak(sides, file);
  else
    await pause(10000);
  show(true, '> hangs up');
  await caller.run('end', true);
  await Promise.all([caller.untilState(OVER), callee.untilState(OVER)]);
  await service.close();
  console.log('\nThe call is over, as it should be.\n');
  tellWay(caller);
  if (hasSound)
    tellWhatWasHeard(sides);
}

const pause = (milliseconds) => new Promise((resolve) => { setTimeout(resolve, milliseconds); });

process.stdout.on('error', () => process.exit(1));  // whoever read this has gone
process.on('uncaughtException', (error) => {
  console.error(`\nThe call failed: ${error.message}`);
  process.exit(1);
});
main();
