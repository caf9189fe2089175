'use strict';

// Script may hand over anything: each function takes it, throws nothing, and the process goes on.

const assert = require('node:assert');
const { spawnSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');

const ROUNDS = 10000;

/** The same numbers in each run. */
function makeDice(seed) {
  return (sides) => {
    seed = (Math.imul(seed, 1103515245) + 12345) & 0x7fffffff;
    return (seed >> 8) % sides;
  };
}

const USERS = 'user.example';
const fail = () => { throw new Error('not for you'); };
const revoked = Proxy.revocable([], {});
revoked.revoke();
const detached = new Uint8Array(8);
structuredClone(detached, { transfer: [detached.buffer] });

/** Gets shorter while it is read. */
function shrinking() {
  const list = Array.from({ length: 9 }, () => `1.0:1@${USERS}`);
  return Object.defineProperty(list, 0, { get: () => { list.length = 1; return ['x', null, list]; } });
}
const itself = ['x', {}, []];
itself[1].a = itself;
itself[2].push(itself, itself);

const VALUES = [
  undefined, null, true, false, 0, -1, 1, 2.5, NaN, Infinity, 2 ** 31, 2 ** 53, 10n, Symbol('s'), () => {},
  '', 'x', 'x\0y', '\ud800', 'C1', 'call', 'x'.repeat(200000),
  `1@${USERS}`, `1.0:1@${USERS}`, `1.0:x@${USERS}`, '5-6@room', 'A@call',
  {}, Object.create(null), { user: '1', server: USERS }, { _jid: null }, { _jid: { type: 1, user: '1', device: 2 } },
  { get _jid() { return fail(); } }, { valueOf: fail, toString: fail },
  new Proxy({}, { get: fail, ownKeys: fail }), revoked.proxy,
  [], [[]], [fail], new Array(2 ** 32 - 1), shrinking(), itself, new Proxy([], { get: fail }),
  new Uint8Array(0), new Uint8Array(60), new Uint8Array(1 << 20), Buffer.from('token'), detached,
  new Uint8Array(new SharedArrayBuffer(8)),
  new Float64Array(3), new ArrayBuffer(8), new DataView(new ArrayBuffer(8)), new Date(), /x/, new Map([[1, 2]]),
];
/** Of the objects that come with stanzas. */
const PLAIN = {
  peer_jid: `1.0:1@${USERS}`, type: 'offer', error: 3, epoch_msec: '5', peer_platform: 'x',
  peerDeviceRawJid: `1.0:1@${USERS}`, retryCount: 1,
};

async function run() {
  const kovoip = require(process.env.KOVOIP);
  const dice = makeDice(7);
  const pick = (list) => list[dice(list.length)];
  const perhaps = (usual) => (dice(8) === 0 ? pick(VALUES) : usual);
  const stanza = (depth) => perhaps([
    perhaps(pick(['offer', 'accept', 'terminate', 'voip_settings'])),
    perhaps(pick([null, { 'call-id': 'C1', a: pick(VALUES) }])),
    perhaps(depth < 3 ? [stanza(depth + 1), stanza(depth + 1)] : pick([null, [1, 2]])),
  ]);
  const anyMessage = () => ({
    ...Object.fromEntries(Object.entries(PLAIN).map(([key, usual]) => [key, perhaps(usual)])),
    payload: stanza(0),
    ack: stanza(0),
  });
  const value = () => {
    switch (dice(8)) {
      case 0:
      case 1: return anyMessage();
      case 2: return Array.from({ length: dice(8) }, () => pick(VALUES));
      case 3: return [Array.from({ length: dice(8) }, () => pick(VALUES))];
      default: return pick(VALUES);
    }
  };
  kovoip.init(`9.0:1@${USERS}`);
  for (let round = 0; round < ROUNDS; round++) {
    const name = pick(Object.keys(kovoip));
    kovoip[name](...Array.from({ length: dice(9) }, value));
    if (name === 'cleanup')
      kovoip.init(`9.0:1@${USERS}`);
    if (dice(50) === 0) {
      kovoip.startCall([`1@${USERS}`], [[`1.0:1@${USERS}`]], 'C1', dice(2) === 0, new Uint8Array(9));
      await new Promise(setImmediate);
    }
  }
  kovoip.cleanup();
}

if (process.argv[2] === 'run') {
  run();
} else {
  require('node:test').test('each function takes any values', () => {
    // Some of the values become names of files.
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'kovoip-'));
    const stdio = ['ignore', 'ignore', 'pipe'];
    const child = spawnSync(process.execPath, [__filename, 'run'], { cwd: folder, stdio });
    fs.rmSync(folder, { recursive: true });
    assert.strictEqual(child.status, 0, `${child.signal} ${child.stderr}`);
  });
}
