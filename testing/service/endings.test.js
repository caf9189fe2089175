'use strict';

const assert = require('node:assert');
const { test } = require('node:test');
const { Ledger } = require('../endurance/ledger.js');
const { manyCalls } = require('../endurance/many_calls.js');
const { Service } = require('./service.js');

test('calls that end at any stage leave nothing behind', async () => {
  const service = await Service.start();
  const ledger = new Ledger('endings');
  try {
    await manyCalls({ service, ledger, calls: 40, people: 4, parts: 4 });
  } finally {
    await service.close();
  }
  assert.deepStrictEqual(ledger.faults, []);
});
