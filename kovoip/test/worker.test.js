'use strict';

const assert = require('node:assert');
const { once } = require('node:events');
const { test } = require('node:test');
const { Worker } = require('node:worker_threads');

test('only the main thread can load the package', async () => {
  const worker = new Worker(process.env.KOVOIP);
  const [error] = await once(worker, 'error');
  assert.match(error.message, /main thread/);
});
