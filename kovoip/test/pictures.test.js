'use strict';

const assert = require('node:assert');
const { test } = require('node:test');
const renderer = require(process.env.KOVOIP + '/test/renderer.node');

const WHOLE = { ready: 1, length: 6, width: 2, height: 2, format: 1 };

/** A pair of buffers as an application registers them. */
function makePair(size = 6) {
  const data = Buffer.alloc(size);
  const header = new Int32Array(5);
  return {
    data,
    header: new Uint8Array(header.buffer),
    read() {
      const [ready, length, width, height, format] = header;
      return { ready, length, width, height, format };
    },
    take() {
      header[0] = 0;
    },
  };
}

function render(user, fill, format = 'NV12') {
  renderer.render(user, Buffer.alloc(6, fill), 2, 2, format);
}

test('a picture waits until script has taken the one before', () => {
  const pair = makePair();
  renderer.registerVideoBuffer('12345.1:2@somewhere', pair.data, pair.header);
  render('12345', 7);
  render('12345', 8);
  render('1234', 9);
  assert.deepStrictEqual(pair.read(), WHOLE);
  assert.deepStrictEqual([...pair.data], Array(6).fill(7));

  pair.take();
  render('12345', 8);
  assert.deepStrictEqual([...pair.data], Array(6).fill(8));

  const next = makePair();
  renderer.registerVideoBuffer('12345@somewhere', next.data, next.header);
  pair.take();
  render('12345', 9);
  assert.strictEqual(pair.read().ready, 0);
  assert.deepStrictEqual([...next.data], Array(6).fill(9));

  renderer.cleanupVideoBuffer();
  next.take();
  render('12345', 1);
  assert.strictEqual(next.read().ready, 0);
});

test('the preview tells its format', () => {
  const pair = makePair();
  renderer.registerVideoPreviewBuffer(pair.data, pair.header);
  for (const [name, format] of [['NV12', 1], ['YUY2', 2], ['RGB3', 3], ['I420', 4], ['BGRA', 1]]) {
    pair.take();
    render('', 7, name);
    assert.deepStrictEqual(pair.read(), { ...WHOLE, format });
  }
});

test('nothing is written beyond a buffer, nor into one that script gave away', () => {
  const small = makePair(5);
  renderer.registerVideoPreviewBuffer(small.data, small.header);
  render('', 7);
  assert.strictEqual(small.read().ready, 0);

  // A view in the middle of a larger buffer
  const slab = new Uint8Array(10);
  const pair = makePair();
  renderer.registerVideoPreviewBuffer(slab.subarray(2, 8), pair.header);
  render('', 7);
  assert.deepStrictEqual([...slab], [0, 0, 7, 7, 7, 7, 7, 7, 0, 0]);

  pair.take();
  const { buffer } = new Uint8Array(6);
  renderer.registerVideoPreviewBuffer(new Uint8Array(buffer), pair.header);
  structuredClone(buffer, { transfer: [buffer] });
  global.gc?.();
  render('', 7);

  // It may move the memory, too. Node.js 20 can do that when asked.
  require('node:v8').setFlagsFromString('--harmony-rab-gsab-transfer');
  const transfer = require('node:vm').runInNewContext('ArrayBuffer.prototype.transfer');
  if (transfer) {
    const given = new ArrayBuffer(1 << 20);
    pair.take();
    renderer.registerVideoPreviewBuffer(new Uint8Array(given), pair.header);
    const moved = transfer.call(given, 1 << 26);
    render('', 7);
    assert.strictEqual(pair.read().ready, 0);
    assert.strictEqual(new Uint8Array(moved)[0], 0);
  }

  for (const bad of [undefined, null, 'text', {}, new Uint8Array(0), new Uint8Array(19), new Float64Array(9)]) {
    renderer.registerVideoPreviewBuffer(Buffer.alloc(6), bad);
    render('', 7);
    renderer.registerVideoPreviewBuffer(bad, new Uint8Array(20));
    render('', 7);
  }
});
