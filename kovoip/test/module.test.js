'use strict';

const assert = require('node:assert');
const { test } = require('node:test');
const { runInHost } = require('./host');

test('the package exports its fifty functions and nothing else', () => {
  const kovoip = require(process.env.KOVOIP);
  assert.strictEqual(Object.keys(kovoip).length, 50);
  assert.ok(Object.values(kovoip).every((value) => typeof value === 'function'));
});

test('the package can be loaded again, also after a worker has tried, and where only such add-ons are allowed', () => {
  runInHost(async () => {
    const { Worker } = require('node:worker_threads');
    const loadAgain = () => {
      delete require.cache[require.resolve(process.env.KOVOIP)];
      return require(process.env.KOVOIP);
    };
    assert.strictEqual(loadAgain().eventToStr(16), 'EVENT: Call state changed');
    await new Promise((resolve) => new Worker(process.env.KOVOIP).on('error', resolve));
    const again = loadAgain();
    again.init(SELF);
    again.cleanup();
  }, 0, ['--force-context-aware']);
});

test('questions are answered without a call, and before init', () => {
  runInHost(() => {
    assert.strictEqual(kovoip.eventToStr(16), 'EVENT: Call state changed');
    assert.strictEqual(kovoip.eventToStr(), 'EVENT: Undefined event');
    assert.strictEqual(kovoip.eventToStr(118), 'UNKNOWN EVENT');
    assert.strictEqual(kovoip.getCallInfo().call_state, 0);
    assert.strictEqual(kovoip.debugGetStatisticString(), '');
  });
});
