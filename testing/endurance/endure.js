'use strict';

// Long and rough calls, and what the engines use meanwhile.

const { parseArgs } = require('node:util');
const { Service } = require('../service/service.js');
const { groupCall } = require('./group_call.js');
const { hardStops } = require('./hard_stops.js');
const { Ledger } = require('./ledger.js');
const { randomLives } = require('./lives.js');
const { longCall } = require('./long_call.js');
const { manyCalls } = require('./many_calls.js');
const { realSound } = require('./real_sound.js');

const USAGE = `./dev endure [SCENARIO...] [--minutes N] [--calls N] [--people N] [--seed N]

  call      a video call of an hour on a network that is another one each minute
  calls     1,000 calls between eight engines that end at any stage, on good and
            bad networks
  voices    32 people talk for ten minutes; they come, go, mute and lose their
            network
  pictures  the same with 8 people who see each other
  sound     the package itself on a sound server of its own: echoes, a muted headset,
            a server that stands still, and devices that change at random
  stops     an application is stopped hard in mid-call, 20 times, and starts again
  lives     five people with eight phones do all that can be done, at random, while
            stanzas are late and doubled, networks fail and applications are killed:
            at quiet moments all phones agree. With --people 2, only calls between two

All of them without a name. The options make them shorter. Each look at the
engines leaves a line here, and one for each engine in build/endurance/.`;

const OVER_RELAY = { options: { disable_p2p: 1 } };  // a direct path between engines on one computer is always good

const SCENARIOS = {
  call: { run: longCall, minutes: 60, settings: OVER_RELAY },
  calls: { run: manyCalls, calls: 1000, people: 8 },
  voices: { run: groupCall, minutes: 10, people: 32 },
  pictures: { run: groupCall, minutes: 10, people: 8, withVideo: true },
  sound: { run: realSound, settings: OVER_RELAY, minutes: 5, seed: Date.now() % 100000 },
  stops: { run: hardStops, calls: 20 },
  lives: { run: randomLives, minutes: 30, people: 5, seed: Date.now() % 100000 },
};

async function endure(name, options) {
  const { run, settings, ...usual } = SCENARIOS[name];
  const ledger = new Ledger(name);
  const service = await Service.start({ settings });
  service.on('refusal', ({ tag, to, status }) => (
    ledger.fault(`the engine of ${to} refuses the stanza "${tag}" (status ${status})`)));
  await run({ service, ledger, ...usual, ...options });
  await service.close();
  ledger.close();
}

async function main() {
  const numbers = ['minutes', 'calls', 'people', 'seed'];
  const { values: { help, ...values }, positionals: names } = parseArgs({
    allowPositionals: true,
    options: { help: { type: 'boolean' }, ...Object.fromEntries(numbers.map((name) => [name, { type: 'string' }])) },
  });
  const unknown = names.find((name) => !SCENARIOS[name]);
  if (help || unknown) {
    console.log(unknown ? `There is no "${unknown}".\n\n${USAGE}` : USAGE);
    return;
  }
  const options = Object.fromEntries(Object.entries(values).map(([name, value]) => [name, Number(value)]));
  for (const name of names.length > 0 ? names : Object.keys(SCENARIOS)) {
    console.log(`\n${name}\n`);
    await endure(name, options);
  }
}

main();
