'use strict';

const assert = require('node:assert');
const { test } = require('node:test');
const { Service } = require('./service.js');
const { child, children } = require('./stanza.js');

const [NONE, CALLING, PREACCEPT_RECEIVED, RECEIVED, ACCEPT_SENT, ACCEPT_RECEIVED, ACTIVE] = [0, 1, 2, 3, 4, 5, 6];
const REJECT_RECEIVED = 11;
const OWN_VIDEO_STATE = 51;
const PEER_VIDEO_STATE = 52;
const MUTED = 73;
const PARTICIPANT_LEFT = 77;

/** A test in which each engine takes all that the service gives it. */
function testCalls(name, options, run) {
  test(name, async () => {
    const service = new Service(options);
    const refused = [];
    service.on('refusal', (refusal) => refused.push(refusal));
    try {
      await run(service);
    } finally {
      await service.close();
    }
    assert.deepStrictEqual(refused, []);
  });
}

const untilAll = (hosts, state) => Promise.all(hosts.map((host) => host.untilState(state)));

async function members(host) {
  const { participants } = await host.call('getCallInfo');
  return participants.map(({ jid, state }) => `${jid.user} ${state}`).sort();
}

const settings = { options: { enable_group_call: 0 } };

testCalls('two talk, add video, and one hangs up', { settings }, async (service) => {
  const [ann, ben] = [service.join(1001), service.join(1002)];
  await ann.startCall('C1', [ben]);
  await ben.untilState(RECEIVED);
  assert.strictEqual(await ben.run('acceptCall', true, false), 0);
  await untilAll([ann, ben], ACTIVE);
  for (const host of [ann, ben])
    assert.strictEqual((await host.call('getCallInfo')).enable_group_call, 0);

  await ann.run('mute', true);
  await ben.untilEvent(MUTED);
  assert.strictEqual(await ann.run('videoRequestUpgrade'), 0);
  await ben.untilEvent(PEER_VIDEO_STATE);
  assert.strictEqual(await ben.run('videoAcceptUpgrade', true, true), 0);
  await ann.until(() => ann.events.some(({ id, payload }) => id === OWN_VIDEO_STATE && payload === 1));

  await ann.run('end', true);
  await untilAll([ann, ben], NONE);
  assert.deepStrictEqual(ann.states, [CALLING, PREACCEPT_RECEIVED, ACCEPT_RECEIVED, ACTIVE, NONE]);
  assert.deepStrictEqual(ben.states, [RECEIVED, ACCEPT_SENT, ACTIVE, NONE]);
});

testCalls('a call is turned down', {}, async (service) => {
  const [ann, ben] = [service.join(1001), service.join(1002)];
  await ann.startCall('C1', [ben]);
  await ben.untilState(RECEIVED);
  await ben.run('rejectCall');
  await ann.untilEvent(REJECT_RECEIVED);
  await ann.run('end', true);
  await untilAll([ann, ben], NONE);
});

const offers = [];
const keepOffers = ({ way, stanza }) => {
  if (way === 'offer')
    offers.push(stanza);
  return [0];
};
const keysIn = (element) => children(element, 'enc').map(([, , key]) => key);

testCalls('one device answers, and the others stop ringing', { route: keepOffers }, async (service) => {
  const ann = service.join(1001);
  const devices = [service.join(1002, 0), service.join(1002, 7)];
  let sent;
  ann.once('stanza', (callId, target, offer) => { sent = offer; });
  await ann.startCall('C1', devices);
  await untilAll(devices, RECEIVED);
  // An engine can't tell that it has another device's key.
  assert.deepStrictEqual(offers.map(keysIn), children(child(sent, 'destination'), 'to').map(keysIn));

  await devices[1].run('acceptCall', true, false);
  await untilAll([ann, devices[1]], ACTIVE);
  await devices[0].untilState(NONE);
});

// The accept overtakes the preaccept, receipts get lost, and much comes twice.
const BAD_NETWORK = {
  offer: [0, 40], preaccept: [80], accept: [0, 40], transport: [0, 0], mute_v2: [40, 0], terminate: [20, 0],
};
const route = ({ way, tag }) => (way === 'receipt' ? [] : BAD_NETWORK[tag] ?? [0]);

testCalls('a bad network spoils no call', { route }, async (service) => {
  const [ann, ben] = [service.join(1001), service.join(1002)];
  for (const callId of ['C1', 'C2']) {
    await ann.startCall(callId, [ben]);
    await ben.untilState(RECEIVED);
    await ben.run('acceptCall', true, false);
    await untilAll([ann, ben], ACTIVE);
    await ann.run('end', true);
    await untilAll([ann, ben], NONE);
  }
});

testCalls('several talk, while others come and go', {}, async (service) => {
  const hosts = [1001, 1002, 1003, 1004].map((user) => service.join(user));
  const [ann, ben, cat, dan] = hosts;
  const otherBen = service.join(1002, 5);
  await ann.startCall('C1', [ben, cat, otherBen]);
  await otherBen.untilState(RECEIVED);
  for (const callee of [ben, cat]) {
    await callee.untilState(RECEIVED);
    await callee.run('acceptCall', true, false);
    await callee.untilState(ACTIVE);
  }
  await otherBen.untilState(NONE);
  await ben.run('inviteToGroupCallMD', dan.device.replace('.0:0', ''), [dan.device]);
  await dan.untilState(RECEIVED);
  await dan.run('acceptCall', true, false);
  await dan.untilState(ACTIVE);

  await ann.run('end', true);
  await Promise.all([ben, cat, dan].map((host) => host.untilEvent(PARTICIPANT_LEFT)));
  for (const host of [ben, cat, dan])
    assert.deepStrictEqual(await members(host), ['1002 1', '1003 1', '1004 1']);
  await ben.run('end', true);
  await cat.run('end', true);
  await untilAll(hosts, NONE);  // nobody is left to talk with
});
