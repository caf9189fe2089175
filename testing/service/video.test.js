'use strict';

const { test } = require('node:test');
const { setTimeout: pause } = require('node:timers/promises');
const { Service } = require('./service.js');
const { USERS } = require('./stanza.js');

const [RINGS, ACTIVE] = [3, 6];
const [OWN_VIDEO_STATE, PEER_VIDEO_STATE] = [51, 52];
const ASKS_FOR_VIDEO = 3;
const PATIENCE = 20000;
const USER = { ann: 1001, ben: 1002 };

/** Waits until he gets new pictures, or no more. */
async function untilSees(host, isSeeing) {
  const end = Date.now() + PATIENCE;
  await host.seen();
  for (;;) {
    await pause(500);
    const [{ pictures }] = await host.seen();
    if (pictures > 0 === isSeeing)
      return;
    if (Date.now() > end)
      throw new Error(`${host.device} ${isSeeing ? 'sees nothing' : 'still sees something'}`);
  }
}

async function withCall(withVideo, run) {
  const service = await Service.start();
  try {
    const [ann, ben] = [service.join(USER.ann), service.join(USER.ben)];
    await ann.startCall('C1', [ben], withVideo);
    await ben.untilState(RINGS);
    await ben.run('acceptCall', true, withVideo);
    await Promise.all([ann, ben].map((host) => host.untilState(ACTIVE)));
    await ann.watch([`${USER.ben}@${USERS}`]);
    await ben.watch([`${USER.ann}@${USERS}`]);
    await run(ann, ben);
  } finally {
    await service.close();
  }
}

test('two see each other, while their cameras are on', () => withCall(true, async (ann, ben) => {
  await Promise.all([untilSees(ann, true), untilSees(ben, true)]);
  await ann.run('videoTurnCameraOff');
  await untilSees(ben, false);
  await untilSees(ann, true);
  await ann.run('videoTurnCameraOn');
  await untilSees(ben, true);
}));

test('a voice call gets pictures, and is a voice call again when both cameras are off', () => withCall(false, async (ann, ben) => {
  await ann.run('videoRequestUpgrade');
  await ben.until(() => ben.events.some(({ id, payload }) => id === PEER_VIDEO_STATE && payload === ASKS_FOR_VIDEO), 'the wish for video');
  await ben.run('videoAcceptUpgrade', 0, true);
  await Promise.all([untilSees(ann, true), untilSees(ben, true)]);
  await ann.run('videoTurnCameraOff');
  await untilSees(ben, false);
  await ben.run('videoTurnCameraOff');
  await ann.until(() => ann.events.findLast(({ id }) => id === OWN_VIDEO_STATE || id === PEER_VIDEO_STATE)?.payload === 0, 'the end of the video');
}));
