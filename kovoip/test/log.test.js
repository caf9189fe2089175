'use strict';

const assert = require('node:assert');
const { spawn } = require('node:child_process');
const { once } = require('node:events');
const { test } = require('node:test');
const { runInHost } = require('./host');

test('calls go on while nobody reads the standard output', async () => {
  const script = `
    const kovoip = require(process.env.KOVOIP);
    kovoip.init('2001.0:0@user.example');
    const end = () => new Promise((resolve) => kovoip.end(true, resolve));
    (async () => {
      for (let i = 0; i < 30; i++) {
        kovoip.startCall(['2002@user.example'], [['2002.0:0@user.example']], 'C' + i, false, new Uint8Array(0));
        await end();
      }
      kovoip.cleanup();
    })();`;
  const host = spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'pipe', 'inherit'], timeout: 30000 });
  assert.deepStrictEqual(await once(host, 'exit'), [0, null]);
});

test('peers can print no line of their own', () => {
  const output = runInHost(() => {
    const forged = 'x\nL1: forged';
    kovoip.init(SELF);
    const message = { peer_jid: '2002.0:0@user.example', payload: [forged, { [forged]: forged }, null] };
    kovoip.handleIncomingSignalingMsg(message, () => kovoip.cleanup());
  });
  assert.match(output, /forged/);
  assert.doesNotMatch(output, /^L1: forged/m);
});

test('log lines reach the file, which each end of a call empties, and script', () => {
  runInHost(() => {
    const fs = require('node:fs');
    const folder = fs.mkdtempSync(`${require('node:os').tmpdir()}/kovoip-`);
    const path = `${folder}/voip.log`;
    process.on('exit', () => fs.rmSync(folder, { recursive: true }));

    fs.writeFileSync(path, '', { mode: 0o644 });  // an earlier version made it
    const lines = [];
    const end = () => new Promise((resolve) => kovoip.end(true, () => setImmediate(resolve)));
    kovoip.init(SELF);
    kovoip.setLogPath(path);
    kovoip.registerLoggingCallback((level, text) => {
      assert.ok(text.startsWith(`L${level}:`) && text.endsWith('\n'), text);
      lines.push(text);
    });
    const untilFile = async (isRight) => {
      while (!isRight(fs.readFileSync(path, 'utf8'))) await new Promise(setImmediate);
    };
    call('C1');
    kovoip.setScreenSize(1, 1, () =>
      setImmediate(async () => {
        assert.ok(lines.length > 0);
        await untilFile((text) => lines.every((line) => text.includes(`${line}\n`)));
        assert.strictEqual(fs.statSync(path).mode & 0o777, 0o600);

        kovoip.setLogPath(`${folder}/missing/voip.log`);
        await end();
        fs.writeFileSync(path, 'kept');
        lines.length = 0;
        call('C2');
        await end();
        assert.ok(lines.length > 0);
        assert.strictEqual(fs.readFileSync(path, 'utf8'), 'kept');

        kovoip.setLogPath(path);
        await end();
        await untilFile((text) => !text.includes('kept'));
        kovoip.cleanup();
      }),
    );
  });
});

test('a log file whose disk stands still holds nobody up', () => {
  runInHost(() => {
    const fs = require('node:fs');
    const folder = fs.mkdtempSync(`${require('node:os').tmpdir()}/kovoip-`);
    process.on('exit', () => fs.rmSync(folder, { recursive: true }));
    // Opening a pipe waits for somebody who reads it.
    require('node:child_process').execFileSync('mkfifo', [`${folder}/log`]);

    const began = Date.now();
    kovoip.init(SELF);
    kovoip.setLogPath(`${folder}/log`);
    kovoip.registerLoggingCallback(() => {});
    call('C1');
    kovoip.end(true, () => {
      assert.ok(Date.now() - began < 5000);
      kovoip.cleanup();
    });
  });
});
