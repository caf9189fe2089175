'use strict';

const assert = require('node:assert');
const { before, after, beforeEach, test } = require('node:test');
const {
  kovoip, USERS, SELF, seen, start, forget, until, event, hasEnded, call, offer, groupInfo,
} = require('./engine.js');

const PEER = `100.0:1@${USERS}`;
const repeat = (count, make) => Array.from({ length: count }, (_, i) => make(i));
const nested = (levels) => ['x', null, levels > 1 ? [nested(levels - 1)] : null];

before(start);
beforeEach(forget);
after(() => kovoip.cleanup());

test('elements that the engine can hold are taken, and others spoil their stanza', async () => {
  const everywhere = (levels) => ['x', null, levels > 1 ? Array(128).fill(everywhere(levels - 1)) : null];
  const emptied = ['x', null, repeat(5, () => ['y', null, null])];
  Object.defineProperty(emptied[2], 1, { get: () => { emptied[2].length = 0; return ['y', null, null]; } });
  const throwing = { get: () => { throw new Error('not for you'); } };

  const taken = {
    'eight levels': nested(7),
    '128 attributes': ['x', Object.fromEntries(repeat(128, (i) => [`a${i}`, -i])), null],
    '128 children': ['x', null, repeat(128, () => ['y', null, null])],
    'a long block of bytes': ['x', null, repeat(128001, (i) => i)],
    'values that are no texts': ['x', { a: null, b: undefined, c: Symbol('c'), 1: true }, null],
    'an attribute that throws': ['x', Object.defineProperty({}, 'a', { ...throwing, enumerable: true }), null],
    'identifiers': ['x', {
      device: { _jid: { type: 1, user: '100', device: 3 } },
      typed: { _jid: { type: 0, user: '100', server: USERS } },
      bare: { user: 'A', server: 'call' },
    }, null],
  };
  const refused = {
    'nine levels': nested(8),
    '129 attributes': ['x', Object.fromEntries(repeat(129, (i) => [`a${i}`, ''])), null],
    '129 children': ['x', null, repeat(129, () => ['y', null, null])],
    'an element in billions of places': everywhere(7),
    'children that are gone': emptied,
    'no bytes': ['x', null, []],
    'no attributes': ['x', undefined, null],
    'no content': ['x', null],
    'no element': null,
    'children in no array': ['x', null, { 0: ['y', null, null] }],
    'a long tag': ['x'.repeat(33), null, null],
    'an empty identifier': ['x', { a: { _jid: null } }, null],
    'an identifier of another type': ['x', { a: { _jid: { type: 2, user: '100', server: USERS } } }, null],
    'a proxy that throws': new Proxy(['x', null, null], throwing),
  };
  const count = (element) => {
    const payload = offer('A', PEER, [groupInfo('100', '200', '300'), element]);
    return call('getNumParticipantsFromCallOffer', { peer_jid: PEER, payload });
  };
  for (const [name, element] of Object.entries(taken))
    assert.strictEqual(await count(element), 3, name);
  for (const [name, element] of Object.entries(refused))
    assert.strictEqual(await count(element), -1, name);
});

test('an old offer is a missed call, told with all that came with it', async () => {
  const message = {
    peer_jid: PEER, peer_platform: 'platform3', peer_app_version: '1.2', is_offline: 1,
    epoch_msec: '1000000', elapsed_msec: ' +100000ms', payload: offer('A', PEER, [groupInfo('100', '1001')]),
  };
  assert.strictEqual(await call('handleIncomingSignalingOffer', message, 1, 7), 0);
  const user = (name) => ({ user: name, server: USERS });
  assert.deepStrictEqual(await event(80), {
    call_id: 'A', peer_user_jid: user('100'), peer_platform: 3, peer_app_version: '1.2',
    is_video_call: 0, call_wakeup_source: 7, time_elapsed_since_call_offer: '100000',
    group_info: {
      transaction_id: 1, count: 2, participants: [{ jid: user('100'), state: 1 }, { jid: user('1001'), state: 1 }],
    },
    abtest_bucket: '',
  });
});

test('a call is answered, and a caller without a number is named as the service does', async () => {
  const caller = '100:1@lid';
  const message = { peer_jid: caller, payload: offer('B', caller) };
  assert.strictEqual(await call('handleIncomingSignalingOffer', message, 0, 0), 0);
  assert.strictEqual(await call('acceptCall', true, true), 0);
  await until(() => seen.stanzas.length === 2);
  for (const [i, tag] of ['preaccept', 'accept'].entries()) {
    const [callId, target, stanza] = seen.stanzas[i];
    assert.deepStrictEqual([callId, target], ['B', caller]);
    assert.deepStrictEqual(stanza.slice(0, 2), [tag, { 'call-id': 'B', 'call-creator': caller }]);
  }
  const { participants } = kovoip.getCallInfo();
  assert.deepStrictEqual(participants.map(({ jid }) => jid.server), [USERS, 'lid']);
  await call('end', true);
  await hasEnded();
});

test('a device that could not read its key, and one that was not reached, are named', async () => {
  const user = `100@${USERS}`;
  const ring = (callId) => kovoip.startCall([user], [[PEER]], callId, false, new Uint8Array(0));

  ring('C');
  const reached = ['user', { jid: user }, [['device', { jid: PEER }, null]]];
  const ack = ['ack', null, [reached, ...offer('C', SELF)[2].slice(-2)]];
  assert.strictEqual(await call('handleIncomingSignalingAck', { type: 'offer', peer_jid: user, ack }), 0);
  const reject = ['reject', { 'call-id': 'C', 'call-creator': SELF, reason: 'enc', count: 1 }, [
    ['registration', null, [0, 0, 1, 255]],
  ]];
  assert.strictEqual(await call('handleIncomingSignalingMsg', { peer_jid: PEER, payload: reject }), 0);
  assert.deepStrictEqual(await event(83), {
    call_id: 'C', peer_raw_jid: PEER, peer_device_jid: { type: 1, user: '100', device: 1, domainType: 0 },
    registration: [0, 0, 1, -1], retry_count: 1,
  });
  await call('end', true);
  await hasEnded();

  ring('D');
  const nack = ['ack', null, [['error', { 'call-id': 'D', jid: PEER, code: 404 }, null]]];
  const answer = { type: 'offer', error: 403, peer_jid: user, ack: nack };
  assert.strictEqual(await call('handleIncomingSignalingAck', answer), 0);
  assert.deepStrictEqual(await event(4), { errors: [{ code: 404, error_raw_jid: PEER }] });
  await call('end', true);
});
