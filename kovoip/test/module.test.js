'use strict';

const assert = require('node:assert');
const { test } = require('node:test');

test('the package exports its fifty functions and nothing else', () => {
  const kovoip = require(process.env.KOVOIP);
  assert.strictEqual(Object.keys(kovoip).length, 50);
  assert.ok(Object.values(kovoip).every((value) => typeof value === 'function'));
});
