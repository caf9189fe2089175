'use strict';

const assert = require('node:assert');
const { test } = require('node:test');
const { setTimeout } = require('node:timers/promises');
const { Service } = require('./service.js');
const { child, children } = require('./stanza.js');

const [NONE, CALLING, PREACCEPT_RECEIVED, RECEIVED, ACCEPT_SENT, ACCEPT_RECEIVED, ACTIVE] = [0, 1, 2, 3, 4, 5, 6];
const REJECT_RECEIVED = 11;
const OWN_VIDEO_STATE = 51;
const PEER_VIDEO_STATE = 52;
const MUTED = 73;
const PARTICIPANT_LEFT = 77;
const STATISTICS = 71;
const CALL_WAITS = 72;

/** A test in which each engine takes all that the service gives it. */
function testCalls(name, options, run) {
  test(name, async () => {
    const service = await Service.start(options);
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
  const [caller, callee] = [service.join(1001), service.join(1002)];
  await caller.startCall('C1', [callee]);
  await callee.untilState(RECEIVED);
  assert.strictEqual(await callee.run('acceptCall', true, false), 0);
  await untilAll([caller, callee], ACTIVE);
  for (const host of [caller, callee])
    assert.strictEqual((await host.call('getCallInfo')).enable_group_call, 0);

  await caller.run('mute', true);
  await callee.untilEvent(MUTED);
  assert.strictEqual(await caller.run('videoRequestUpgrade'), 0);
  await callee.untilEvent(PEER_VIDEO_STATE);
  assert.strictEqual(await callee.run('videoAcceptUpgrade', true, true), 0);
  await caller.until(() => caller.events.some(({ id, payload }) => id === OWN_VIDEO_STATE && payload === 1));

  await caller.run('end', true);
  await untilAll([caller, callee], NONE);
  const states = caller.states.filter((state) => state !== ACCEPT_RECEIVED);  // the sound may come before the answer
  assert.deepStrictEqual(states, [CALLING, PREACCEPT_RECEIVED, ACTIVE, NONE]);
  assert.deepStrictEqual(callee.states, [RECEIVED, ACCEPT_SENT, ACTIVE, NONE]);
});

testCalls('only who answers learns where the caller is, also when that changes while it rings', {}, async (service) => {
  const hosts = [service.join(1001), service.join(1002)];
  const [caller, callee] = hosts;
  const told = [];
  caller.on('stanza', (callId, target, [tag]) => told.push(tag));
  await caller.startCall('C1', [callee]);
  await caller.untilState(PREACCEPT_RECEIVED);
  assert.strictEqual(await caller.run('updateNetworkMedium', 1, 1400), 0);
  assert.ok(!told.includes('transport'), told.join());
  await callee.run('acceptCall', true, false);
  await untilAll(hosts, ACTIVE);
  await caller.until(() => told.includes('transport'));
});

const overRelay = { settings: { options: { disable_p2p: 1 } } };

testCalls('both sides report what the relay counted', overRelay, async (service) => {
  const hosts = [service.join(1001), service.join(1002)];
  const [caller, callee] = hosts;
  await caller.startCall('C1', [callee]);
  await callee.untilState(RECEIVED);
  await callee.run('acceptCall', true, false);
  await untilAll(hosts, ACTIVE);
  let counts;
  do {
    await setTimeout(20);
    counts = Object.values(await service.relay.counts());
  } while (counts.some(({ packetsOut }) => packetsOut < 50));
  await caller.run('end', true);
  await untilAll(hosts, NONE);

  const HEADERS = 28;  // of IP and UDP, which the engines count
  hosts.forEach(({ events }, i) => {
    const reports = events.filter(({ id }) => id === STATISTICS);
    assert.strictEqual(reports.length, 1);
    const { is_last_field_stats_report: isLast, call_ended_stats: row } = reports[0].payload;
    assert.strictEqual(isLast, 1);
    assert.strictEqual(row.call_relay_server, `127.0.0.1:${service.relay.udp}`);
    const { bytesIn, packetsIn, allocates, pings } = counts[i];
    const received = bytesIn + HEADERS * (packetsIn + allocates + pings);
    assert.ok(row.tx_total_bytes >= received && row.tx_total_bytes < received * 1.3,
      `sent ${row.tx_total_bytes} bytes, of which ${received} had come`);
    assert.ok(row.jb_puts > 30 && row.call_rx_pkt_loss_pct === 0, `${row.jb_puts} frames`);
  });
});

testCalls('a call is turned down', {}, async (service) => {
  const [caller, callee] = [service.join(1001), service.join(1002)];
  await caller.startCall('C1', [callee]);
  await callee.untilState(RECEIVED);
  await callee.run('rejectCall');
  await caller.untilEvent(REJECT_RECEIVED);
  await caller.run('end', true);
  await untilAll([caller, callee], NONE);
  const { payload } = caller.events.find(({ id }) => id === STATISTICS);
  assert.ok(!('call_t' in payload.call_ended_stats), 'it had no length');
});

const offers = [];
const keepOffers = ({ way, stanza }) => {
  if (way === 'offer')
    offers.push(stanza);
  return [0];
};
const keysIn = (element) => children(element, 'enc').map(([, , key]) => key);

const waiting = { settings: { options: { enable_pending_call: 1 } } };

testCalls('who waits for somebody hears that his application is closed', waiting, async (service) => {
  const hosts = [service.join(1001), service.join(1002), service.join(1003)];
  const [caller, callee, second] = hosts;
  await caller.startCall('C1', [callee]);
  await callee.untilState(RECEIVED);
  await callee.run('acceptCall', true, false);
  await untilAll([caller, callee], ACTIVE);
  await second.startCall('C2', [callee]);
  await callee.untilEvent(CALL_WAITS);
  await callee.call('cleanup');
  await Promise.all([caller.untilState(NONE), second.untilEvent(REJECT_RECEIVED)]);
});

testCalls('one device answers, and the others stop ringing', { route: keepOffers }, async (service) => {
  const caller = service.join(1001);
  const devices = [service.join(1002, 0), service.join(1002, 7)];
  let sent;
  caller.once('stanza', (callId, target, offer) => { sent = offer; });
  await caller.startCall('C1', devices);
  await untilAll(devices, RECEIVED);
  // An engine can't tell that it has another device's key.
  assert.deepStrictEqual(offers.map(keysIn), children(child(sent, 'destination'), 'to').map(keysIn));

  await devices[1].run('acceptCall', true, false);
  await untilAll([caller, devices[1]], ACTIVE);
  await devices[0].untilState(NONE);
});

// The accept overtakes the preaccept, receipts get lost, and much comes twice.
const BAD_NETWORK = {
  offer: [0, 40], preaccept: [80], accept: [0, 40], transport: [0, 0], mute_v2: [40, 0], terminate: [20, 0],
};
const route = ({ way, tag }) => (way === 'receipt' ? [] : BAD_NETWORK[tag] ?? [0]);

testCalls('a bad network spoils no call', { route }, async (service) => {
  const [caller, callee] = [service.join(1001), service.join(1002)];
  for (const callId of ['C1', 'C2']) {
    await caller.startCall(callId, [callee]);
    await callee.untilState(RECEIVED);
    await callee.run('acceptCall', true, false);
    await untilAll([caller, callee], ACTIVE);
    await caller.run('end', true);
    await untilAll([caller, callee], NONE);
  }
});

testCalls('several talk, while others come and go', {}, async (service) => {
  const hosts = [1001, 1002, 1003, 1004].map((user) => service.join(user));
  const [caller, second, third, fourth] = hosts;
  const otherDevice = service.join(1002, 5);
  await caller.startCall('C1', [second, third, otherDevice]);
  await otherDevice.untilState(RECEIVED);
  for (const member of [second, third]) {
    await member.untilState(RECEIVED);
    await member.run('acceptCall', true, false);
    await member.untilState(ACTIVE);
  }
  await otherDevice.untilState(NONE);
  await second.run('inviteToGroupCallMD', fourth.device.replace('.0:0', ''), [fourth.device]);
  await fourth.untilState(RECEIVED);
  await fourth.run('acceptCall', true, false);
  await fourth.untilState(ACTIVE);

  await caller.run('end', true);
  await Promise.all([second, third, fourth].map((host) => host.untilEvent(PARTICIPANT_LEFT)));
  for (const host of [second, third, fourth])
    assert.deepStrictEqual(await members(host), ['1002 1', '1003 1', '1004 1']);
  await second.run('end', true);
  await third.run('end', true);
  await untilAll(hosts, NONE);  // nobody is left to talk with
});
