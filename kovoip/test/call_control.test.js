'use strict';

const assert = require('node:assert');
const { before, after, beforeEach, test } = require('node:test');
const { kovoip, USERS, seen, start, forget, until, hasEnded, call, bytes } = require('./engine.js');

const PEER = `2002.0:0@${USERS}`;

/** Calls the peer, and waits for the offer. */
function ring(callId, token = new Uint8Array(0)) {
  kovoip.startCall([`2002@${USERS}`], [[PEER]], callId, false, token);
  return until(() => seen.stanzas.length > 0);
}

before(start);
beforeEach(forget);
after(() => kovoip.cleanup());

test('a call is offered, and ends before an answer', async () => {
  await ring('C1');
  await until(() => seen.events.length === 2);
  const [[first, payload, info], [second]] = seen.events;
  assert.deepStrictEqual([first, payload, second], [16, { call_state: 1, call_id: 'C1' }, 1]);
  assert.deepStrictEqual([info.call_id, info.peer_raw_jid], ['C1', `2002@${USERS}`]);

  const creator = { type: 1, user: '1001', device: 0, domainType: 0 };
  const [callId, target, [tag, attributes, children]] = seen.stanzas[0];
  const enc = children[4];
  assert.deepStrictEqual([callId, target, tag], ['C1', `2002@${USERS}`, 'offer']);
  assert.deepStrictEqual(attributes, { 'call-id': 'C1', 'call-creator': creator });
  assert.deepStrictEqual(children, [
    ['audio', { enc: 'opus', rate: '8000' }, undefined],
    ['audio', { enc: 'opus', rate: '16000' }, undefined],
    ['net', { medium: '3' }, undefined],
    ['capability', { ver: '1' }, children[3][2]],
    ['enc', { count: '0' }, enc[2]],
    ['encopt', { keygen: '2' }, undefined],
  ]);
  assert.ok(enc[2].length === 32 && enc[2].every((byte) => byte >= -128 && byte <= 127));

  assert.strictEqual(await call('end', true), 0);
  await hasEnded();
  await until(() => seen.stanzas.length === 2);
  assert.deepStrictEqual(seen.events.slice(2).map(([id]) => id), [71, 38, 16]);
  assert.strictEqual(seen.events[3][1].call_id, 'C1');
  const reason = { 'call-id': 'C1', 'call-creator': creator, reason: 'timeout' };
  assert.deepStrictEqual(seen.stanzas[1][2], ['terminate', reason, undefined]);
});

test('who calls a function in a wrong way is told', async () => {
  const users = [`2002@${USERS}`];
  const cases = [
    ['startCall', users[0], [[PEER]], 'C9', false, new Uint8Array(0)],
    ['startCall', users, [[PEER]], 'C9'],
    ['startCall', users, [[PEER]], 'C'.repeat(64), false, new Uint8Array(0)],
    ['acceptCall'],
    ['resendEncRekeyRetry'],
    ['inviteToGroupCallMD', 'nobody', []],
    ['resendOfferOnDecryptionFailureMD', PEER, 'C9'],
    ['notifyDeviceIdentityChangedOrDeletedMD', { _jid: { type: 1, user: '2002', device: 0 } }],
  ];
  for (const [name, ...args] of cases)
    assert.strictEqual(await call(name, ...args), 70004, `${name} ${args}`);
  assert.strictEqual(kovoip.getCallInfo().call_state, 0);
});

test('a call ends whatever stands in the place of the flag', async () => {
  await ring('C5');
  kovoip.end(() => {});
  await hasEnded();
  await until(() => seen.stanzas.length === 2);
});

test('only the call that is named ends', async () => {
  await ring('C2');
  assert.strictEqual(await call('end', true, 'C1'), 0);
  assert.strictEqual(kovoip.getCallInfo().call_id, 'C2');
  assert.strictEqual(await call('end', false, 'C2'), 0);
  await hasEnded();
  assert.strictEqual(seen.stanzas.length, 1);  // the peer was not told
});

test('the token of an offer is what the array shows, not what lies around it in memory', async () => {
  await ring('C3', Buffer.from('token'));
  const privacy = seen.stanzas[0][2][2].find(([tag]) => tag === 'privacy');
  assert.deepStrictEqual(privacy, ['privacy', undefined, bytes('token')]);
  await call('end', true, undefined);
  await hasEnded();
});

test('a call starts only with all it needs', async () => {
  const user = `2002@${USERS}`;
  const token = new Uint8Array(0);
  for (const args of [
    [[user], [[PEER]], 'C4', false],
    [[user], [[PEER]], 'C'.repeat(64), false, token],
    [[user], [[PEER]], 'C4\0', false, token],
    [[user], [[user]], 'C4', false, token],
    [[user], [Array(6).fill(PEER)], 'C4', false, token],
    [Array(32).fill(user), Array(32).fill([PEER]), 'C4', false, token],
    [[user, user], [[PEER]], 'C4', false, token],
  ]) {
    kovoip.startCall(...args);
    assert.notStrictEqual(await call('mute', true), 0);  // there is no call
  }
});
