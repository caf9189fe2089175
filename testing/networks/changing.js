'use strict';

// Calls whose people get other networks: how long do they miss each other, and can they hang up?

const os = require('node:os');
const { parseArgs } = require('node:util');
const { CHANGES } = require('./changes.js');
const { Internet } = require('./internet.js');
const { MovingCall } = require('./moving_call.js');
const { runAll } = require('./run_all.js');

const USAGE = `./dev networks --changing [NAME...] [--people N] [--video] [--together N]

Lets people talk who each have a small internet around them: two Wi-Fis, a
mobile network, a router with address translation, firewalls, relays that die.
Needs root. For each change it prints after how many seconds all hear (and see)
each other again, counted from the moment when there is a way.

  --people 3     a group of three
  --video        with pictures
  --together 2   so many calls at the same time; by default half as many as the
                 computer has processors

${CHANGES.map(({ name, text }) => `${name.padEnd(20)} ${text}`).join('\n')}`;
const TOGETHER = Math.max(1, os.cpus().length >> 1);

const [LONGEST_ENDING, HIGHEST_LOAD] = [1, 5];  // s, percent of a core
const IN_THE_MIDDLE = 2;  // s after the change has begun

const seconds = (value) => (Number.isFinite(value) ? `${value.toFixed(1)} s` : 'never');

async function tryChange(change, people, withVideo) {
  const start = () => new MovingCall(change, people, withVideo);
  const { limit, missed: [worst], load, ending } = await start().run();
  const { ending: middle } = await start().run(IN_THE_MIDDLE);
  const isKept = worst.seconds <= limit && Math.max(ending, middle) <= LONGEST_ENDING && load <= HIGHEST_LOAD;
  console.log(`${isKept ? 'kept  ' : 'BROKEN'}  ${change.name}: ${worst.what} again: ${seconds(worst.seconds)} (at most ${limit}); `
    + `hanging up took ${seconds(ending)}, and ${seconds(middle)} in the middle${load > 0 ? `; the busiest thread used ${load.toFixed(0)} %` : ''}`);
  if (!isKept)
    process.exitCode = 1;
}

async function main() {
  const { values, positionals: names } = parseArgs({
    allowPositionals: true,
    options: {
      people: { type: 'string', default: '2' }, video: { type: 'boolean', default: false },
      together: { type: 'string', default: `${TOGETHER}` }, help: { type: 'boolean' },
    },
  });
  const unknown = names.find((name) => !CHANGES.some((change) => change.name === name));
  if (values.help || unknown) {
    console.log(unknown ? `There is no change "${unknown}".\n\n${USAGE}` : USAGE);
    process.exit(unknown ? 2 : 0);
  }
  const obstacle = await Internet.findObstacle();
  if (obstacle) {
    console.log(`This computer allows no network namespaces, so nothing was tried: ${obstacle}`);
    return;
  }
  const changes = CHANGES.filter(({ name }) => names.length === 0 || names.includes(name));
  await runAll(changes.map((change) => () => tryChange(change, Number(values.people), values.video)), Number(values.together));
  process.exit();  // changes in calls that ended in the middle may still wait
}

process.setMaxListeners(0);
for (const signal of ['SIGINT', 'SIGTERM'])
  process.on(signal, () => process.exit(130));  // the namespaces go, too
process.on('uncaughtException', (error) => {
  console.error(`\nThat failed: ${error.stack}`);
  process.exit(1);
});
main();
