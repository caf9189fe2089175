'use strict';

const assert = require('node:assert');
const { spawnSync } = require('node:child_process');
const { mkdtempSync, readFileSync, rmSync, writeFileSync } = require('node:fs');
const { tmpdir } = require('node:os');
const { join } = require('node:path');
const { test } = require('node:test');

test("the documentation's program makes a video call", (t) => {
  const [, program] = readFileSync(join(__dirname, '../../docs/add-on.md'), 'utf8').match(/^```js\n(.*?)^```$/ms);
  const folder = mkdtempSync(join(tmpdir(), 'example-'));
  t.after(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'call.js'), program);

  const { status, stderr } = spawnSync(process.execPath, ['call.js'], { cwd: folder, encoding: 'utf8', timeout: 60000 });
  assert.match(stderr, /1001.0:0@user.example saw [1-9]\d+ pictures of 320 x/);
  assert.match(stderr, /1002.0:0@user.example saw [1-9]\d+ pictures of 320 x/);
  assert.strictEqual(status, 0);
});
