'use strict';

const assert = require('node:assert');
const { spawnSync } = require('node:child_process');

const PRELUDE = `
delete process.env.LD_PRELOAD; // what the host loaded first is not for the programs that it starts
const assert = require('node:assert');
const kovoip = require(process.env.KOVOIP);
const SELF = '2001.0:0@user.example';
const call = (id) => kovoip.startCall(['2002@user.example'], [['2002.0:0@user.example']], id, false, new Uint8Array(0));
`;

/// Runs a function in a host of its own, with `kovoip`, `assert`, SELF and `call(id)`. What it throws, and a crash, fail
/// the test; so does a host that doesn't end by itself. Returns what it printed.
exports.runInHost = (script, expectedStatus = 0, flags = []) => {
  const host = spawnSync(process.execPath, [...flags, '-e', `${PRELUDE}(${script})();`], { encoding: 'utf8', timeout: 60000, maxBuffer: Infinity });
  assert.deepStrictEqual([host.status, host.signal], [expectedStatus, null], host.stderr + host.stdout.slice(-2000));
  return host.stdout;
};
