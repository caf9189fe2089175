'use strict';

const assert = require('node:assert');
const { spawnSync } = require('node:child_process');
const { mkdtempSync, readFileSync, rmSync, writeFileSync } = require('node:fs');
const { tmpdir } = require('node:os');
const { join } = require('node:path');
const { test } = require('node:test');

for (const withVideo of [true, false]) test(`the documentation's program makes a ${withVideo ? 'video' : 'voice'} call`, (t) => {
  const [, text] = readFileSync(join(__dirname, '../../docs/add-on.md'), 'utf8').match(/^```js\n(.*?)^```$/ms);
  const program = text.replace('WITH_VIDEO = true', `WITH_VIDEO = ${withVideo}`);
  const folder = mkdtempSync(join(tmpdir(), 'example-'));
  t.after(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'call.js'), program);

  const { status, stderr } = spawnSync(process.execPath, ['call.js'], { cwd: folder, encoding: 'utf8', timeout: 60000 });
  const seen = withVideo ? '[1-9]\\d+ pictures of 320 x' : '0 pictures';
  for (const device of [1001, 1002])
    assert.match(stderr, new RegExp(`${device}.0:0@user.example talked for [1-9][\\d.]* s, and saw ${seen}`));
  assert.strictEqual(status, 0);
});
