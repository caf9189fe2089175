'use strict';

// A video call between two engines, and what each side sees.

const fs = require('node:fs');
const path = require('node:path');
const { setTimeout: pause } = require('node:timers/promises');
const { parseArgs } = require('node:util');
const { Service } = require('./service.js');
const { USERS } = require('./stanza.js');
const { CONDITIONS, readConditions } = require('./conditions.js');

const [RINGS, ACTIVE, OVER] = [3, 6, 0];
const STATISTICS = 71;
const FOLDER = path.join(__dirname, '../../build/call');

/** At the end of the call the engine tells of it as a whole. */
function keyFrames(host) {
  return host.events.findLast(({ id }) => id === STATISTICS)?.payload.call_ended_stats.video_dec_keyframes ?? 0;
}

function tell({ name, host }, other, view) {
  if (view.pictures === 0) {
    console.log(`The ${name} sees nothing.`);
    return;
  }
  console.log(`The ${name} sees the ${other.name}: ${view.sizes.join(', then ')}, ${view.rate.toFixed(1)} pictures a second,
  ${view.delay} ms after the camera made them, at worst ${view.worstDelay} ms;
  ${view.freezes} freezes of half a second or more, the longest gap was ${view.longestGap} ms;
  ${keyFrames(host)} key frames.
  ${path.relative(process.cwd(), path.join(FOLDER, `${name}-sees.png`))}, and -film.png for a browser`);
}

async function main() {
  const { values } = parseArgs({
    options: Object.fromEntries([...Object.keys(CONDITIONS), 'seconds'].map((name) => [name, { type: 'string' }])),
  });
  const { seconds = '10', ...network } = values;
  const conditions = readConditions(network);
  const isBad = Object.keys(conditions).length > 0;
  // The direct path between two engines on one computer is always good.
  const service = await Service.start(isBad ? { settings: { options: { disable_p2p: 1 } } } : {});
  if (isBad)
    await service.relay.setNetwork('out', conditions);
  service.on('refusal', ({ tag, to, status }) => {
    throw new Error(`the engine of ${to} refuses the stanza "${tag}" (status ${status})`);
  });
  const sides = ['caller', 'callee'].map((name, i) => ({ name, user: 1001 + i, host: service.join(1001 + i) }));
  const [caller, callee] = sides;
  for (const { name, host } of sides)
    host.on('log', (line) => console.log(`${name}  ${line.trimEnd()}`));

  await caller.host.startCall('C1', [callee.host], true);
  await callee.host.untilState(RINGS);
  await callee.host.run('acceptCall', true, true);
  await Promise.all(sides.map(({ host }) => host.untilState(ACTIVE)));
  await Promise.all(sides.map(({ host }, i) => host.watch([`${sides[1 - i].user}@${USERS}`])));
  console.log(`Two users see each other for ${seconds} seconds. The camera of each stands before a clock.\n`);
  await pause(1000 * Number(seconds));

  fs.mkdirSync(FOLDER, { recursive: true });
  const views = await Promise.all(sides.map(({ host, name }) => host.film(FOLDER, `${name}-sees`)));
  await caller.host.run('end', true);
  await Promise.all(sides.map(({ host }) => host.untilState(OVER)));
  await service.close();
  for (const [i, side] of sides.entries())
    tell(side, sides[1 - i], views[i]);
  console.log('\nThe call is over, as it should be.');
}

process.on('uncaughtException', (error) => {
  console.error(`\nThe call failed: ${error.message}`);
  process.exit(1);
});
main();
