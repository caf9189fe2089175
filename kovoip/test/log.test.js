'use strict';

const { test } = require('node:test');
const { runInHost } = require('./host');

test('log lines reach the file, which each end of a call empties, and script', () => {
  runInHost(() => {
    const fs = require('node:fs');
    const folder = fs.mkdtempSync(`${require('node:os').tmpdir()}/kovoip-`);
    const path = `${folder}/voip.log`;
    process.on('exit', () => fs.rmSync(folder, { recursive: true }));

    const lines = [];
    const end = () => new Promise((resolve) => kovoip.end(true, () => setImmediate(resolve)));
    kovoip.init(SELF);
    kovoip.setLogPath(path);
    kovoip.registerLoggingCallback((level, text) => {
      assert.ok(text.startsWith(`L${level}:`) && text.endsWith('\n'), text);
      lines.push(text);
    });
    call('C1');
    kovoip.setScreenSize(1, 1, () =>
      setImmediate(async () => {
        assert.ok(lines.length > 0);
        const text = fs.readFileSync(path, 'utf8');
        for (const line of lines) assert.ok(text.includes(`${line}\n`), line);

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
        assert.ok(!fs.readFileSync(path, 'utf8').includes('kept'));
        kovoip.cleanup();
      }),
    );
  });
});
