'use strict';

const assert = require('node:assert');
const { test } = require('node:test');
const { COLUMNS } = require('./figures.js');
const { MeasuredCall } = require('./measured_call.js');

test('a measured call has all figures', async () => {
  const network = { seconds: 6, stages: [[0, {}], [3, { delay: 50 }]] };
  const call = await new MeasuredCall(network, 1).run();
  const figures = Object.fromEntries(COLUMNS.map(({ title, of }) => [title, of(call)]));
  for (const [title, figure] of Object.entries(figures))
    assert.ok(Number.isFinite(figure), `${title}: ${figure}`);
  for (const title of ['target', 'sent', 'picture late', 'sound late'])
    assert.ok(figures[title] > 0, title);
});
