'use strict';

// The relay as its clients see it, byte by byte.

const assert = require('node:assert');
const { createHmac } = require('node:crypto');
const dgram = require('node:dgram');
const { once } = require('node:events');
const net = require('node:net');
const { test } = require('node:test');
const { Relay, relayToken } = require('./relay.js');

const COOKIE = 0x2112a442;
const [ALLOCATE, PING, SIZED_PING] = [0x0003, 0x0801, 0x0804];
const [INTEGRITY, SENT_TO, TOKEN, REFLEXIVE, ANSWER_SIZE] = [0x0008, 0x4023, 0x4000, 0x4003, 0x4007];
const KEY = Buffer.from('0123456789abcdef');

const number = (value, size) => {
  const out = Buffer.alloc(size);
  out.writeUIntBE(value, 0, size);
  return out;
};

function attribute(type, value) {
  return Buffer.concat([number(type, 2), number(value.length, 2), value, Buffer.alloc(-value.length & 3)]);
}

let transaction = 1;

function request(type, attributes = [], key) {
  const body = Buffer.concat(attributes);
  const header = [
    number(type, 2), number(body.length + (key ? 24 : 0), 2), number(COOKIE, 4), Buffer.alloc(6),
    number(transaction++, 6)
  ];
  const message = Buffer.concat([...header, body]);
  return key ? Buffer.concat([message, attribute(INTEGRITY, createHmac('sha1', key).update(message).digest())]) :
        message;
}

const token = (client) => attribute(TOKEN, Buffer.from(relayToken({ call: 'c', ...client })));

/** RTP of one payload type. */
const packet = (type, ssrc, text) =>
  Buffer.concat([Buffer.from([0x80, type]), Buffer.alloc(6), number(ssrc, 4), Buffer.from(text)]);

class Client {
  constructor(relay) {
    this.relay = relay;
    this.socket = dgram.createSocket('udp4');
    this.received = [];
    this.socket.on('message', (message) => this.received.push(message));
  }

  send(message) {
    this.socket.send(message, this.relay.udp, '127.0.0.1');
  }

  async next() {
    while (this.received.length === 0) await once(this.socket, 'message', { signal: AbortSignal.timeout(5000) });
    return this.received.shift();
  }

  async ask(message) {
    this.send(message);
    return this.next();
  }
}

function testRelay(name, options, run) {
  test(name, async () => {
    const relay = await Relay.start(...options);
    const clients = [];
    const join = () => clients[clients.push(new Client(relay)) - 1];
    try {
      await run(relay, join);
    } finally {
      clients.forEach(({ socket }) => socket.close());
      relay.stop();
    }
  });
}

testRelay('requests are answered as the client is', [], async (relay, join) => {
  const client = join();
  const asked = Date.now();
  const message = request(ALLOCATE, [token({ device: 'a', key: KEY })], KEY);
  const answer = await client.ask(message);
  assert.strictEqual(answer.readUInt16BE(0), 0x0103);
  assert.deepStrictEqual(answer.subarray(4, 20), message.subarray(4, 20));
  assert.strictEqual(answer.readUInt16BE(2), answer.length - 20);
  assert.strictEqual(answer.readUInt16BE(20), 0x0020);
  assert.strictEqual(answer.readUInt16BE(26) ^ 0x2112, client.socket.address().port);
  assert.strictEqual((answer.readUInt32BE(28) ^ COOKIE) >>> 0, 0x7f000001);
  assert.strictEqual(answer.readUInt16BE(32), 0x4002);
  assert.ok(Math.abs(Number(answer.readBigUInt64BE(36)) - asked) < 5000);
  assert.deepStrictEqual(answer.subarray(-20), createHmac('sha1', KEY).update(answer.subarray(0, -24)).digest());

  const refusal = await client.ask(request(ALLOCATE, [token({ device: 'a', key: KEY })], Buffer.from('another')));
  assert.strictEqual(refusal.readUInt16BE(0), 0x0113);
  assert.deepStrictEqual([...refusal.subarray(24, 28)], [0, 0, 4, 1]);

  assert.strictEqual(String(await client.ask('health')), 'OK');
  assert.strictEqual((await client.ask(request(PING))).length, 20);
  const reflexive = attribute(REFLEXIVE, Buffer.from([1, 1, 2, 3, 4, 5, 6, 7, 8]));
  const pong = await client.ask(request(PING, [reflexive]));
  assert.strictEqual(pong.readUInt16BE(0), 0x0802);
  assert.deepStrictEqual(pong.subarray(-16), reflexive);
  const sized = await client.ask(request(SIZED_PING, [attribute(ANSWER_SIZE, number(600, 2))], KEY));
  assert.strictEqual(sized.readUInt16BE(0), 0x0805);
  assert.strictEqual(sized.length, 600);
});

testRelay('packets go to those who are to get them', [], async (relay, join) => {
  const [a, b, c] = [join(), join(), join()];
  const tag = { tagKey: Buffer.alloc(32, 7), tagSize: 10 };
  const sentToB = attribute(SENT_TO, Buffer.concat([number(1, 2), number(77, 4), number(2, 2)]));
  await a.ask(request(ALLOCATE, [token({ device: 'a', pid: 1, ...tag }), sentToB]));
  await b.ask(request(ALLOCATE, [token({ device: 'b', pid: 2, ...tag })]));
  await c.ask(request(ALLOCATE, [token({ device: 'c', pid: 3, ...tag })]));
  await join().ask(request(ALLOCATE, [token({ call: 'another', device: 'd' })]));

  // A report alone goes no further.
  const signed = (message) =>
    Buffer.concat([message, createHmac('sha256', tag.tagKey).update(message).digest().subarray(0, 10)]);
  const report = Buffer.from([1, 2, 3, 4, 5, 6, 7, 8]);
  a.send(signed(Buffer.concat([Buffer.from([9, 5, 0, 0, 0x28, 8]), report])));
  const video = packet(97, 77, 'video'), audio = packet(120, 78, 'audio');
  a.send(signed(Buffer.concat([Buffer.from([9, 2, 0, 0, 0x01, 0, 5, 0]), audio])));
  assert.deepStrictEqual([...(await b.next()).subarray(4, 8)], [0x01, 0, 0, 0]);
  assert.deepStrictEqual([...(await c.next()).subarray(4, 8)], [0x01, 0, 0, 0]);
  a.send(signed(Buffer.concat([Buffer.from([9, 6, 0, 0, 0x29, 0, 6, 8]), report, video])));
  const received = await b.next();
  assert.deepStrictEqual(received, signed(received.subarray(0, -10)));
  assert.deepStrictEqual([...received.subarray(0, 2)], [9, 6]);
  assert.deepStrictEqual([...received.subarray(4, 8)], [0x29, 0, 1, 8]);
  assert.deepStrictEqual(received.subarray(8, 16), report);
  assert.deepStrictEqual(received.subarray(16, -10), video);
  a.send(audio);
  assert.deepStrictEqual(await b.next(), audio);
  assert.deepStrictEqual(await c.next(), audio);

  a.send(Buffer.concat([Buffer.from([9, 2, 0, 0, 0x01, 0, 5, 0]), audio, Buffer.alloc(10)]));  // a wrong tag
  a.send(packet(120, 78, 'more'));
  assert.strictEqual(String((await b.next()).subarray(12)), 'more');
  const counts = await relay.counts();
  assert.deepStrictEqual(
    [counts.a.packetsIn, counts.a.refused, counts.b.packetsOut, counts.c.packetsOut], [4, 1, 4, 3]);
});

testRelay('a client that moves to TCP is reached there', ['tls'], async (relay, join) => {
  const a = join();
  await a.ask(request(ALLOCATE, [token({ device: 'a' })]));
  const b = net.connect(relay.tcp, '127.0.0.1');
  const record = (data) => Buffer.concat([Buffer.from([0x17, 3, 3]), number(data.length, 2), data]);
  const hello = Buffer.concat([Buffer.from([0x16, 3, 1, 0, 9, 1, 0, 0, 4, 0]), Buffer.alloc(4)]);
  b.write(Buffer.concat([hello, record(request(ALLOCATE, [token({ device: 'b' })]))]));
  let received = Buffer.alloc(0);
  b.on('data', (data) => received = Buffer.concat([received, data]));
  const read = async (size) => {
    while (received.length < size) await once(b, 'data', { signal: AbortSignal.timeout(5000) });
    const taken = received.subarray(0, size);
    received = received.subarray(size);
    return taken;
  };
  const greeting = await read(14);
  assert.deepStrictEqual([greeting[0], greeting.readUInt16BE(3) - greeting.readUIntBE(6, 3)], [0x16, 5]);
  const [type, size] = [await read(3), (await read(2)).readUInt16BE(0)];
  assert.deepStrictEqual([...type], [0x17, 3, 3]);
  assert.strictEqual((await read(size)).readUInt16BE(0), 0x0103);
  const audio = packet(120, 78, 'audio');
  a.send(audio);
  assert.deepStrictEqual(await read(5 + audio.length), record(audio));
  b.destroy();
});

testRelay('networks are as bad as they are told to be', ['seed=5'], async (relay, join) => {
  const [a, b] = [join(), join()];
  await a.ask(request(ALLOCATE, [token({ device: 'a' })]));
  await b.ask(request(ALLOCATE, [token({ device: 'b' })]));
  const cases = [
    [{ loss: 0.25 }, 150, 350],
    [{ loss: 0.25, burst: 5 }, 100, 400],
    [{ loss: 1 }, 1000, 1000],
    [{ rate: 10000, queue: 100 }, 700, 999],  // 43 bytes each, 29 of them a second
  ];
  let lostBefore = 0;
  for (const [conditions, fewest, most] of cases) {
    await relay.setNetwork('out', conditions, 'b');
    for (let i = 0; i < 1000; i++) {
      a.send(packet(120, 1, String(i)));
      if (i % 20 === 19)  // more at once would be lost between the sockets
        await a.ask('health');
    }
    const { lostOut } = (await relay.counts()).b;
    const lost = lostOut - lostBefore;
    lostBefore = lostOut;
    assert.ok(lost >= fewest && lost <= most, `${JSON.stringify(conditions)}: ${lost}`);
  }

  await relay.setNetwork('out', { doubled: 1, delay: 100 }, 'b');
  const before = Date.now();
  a.send(packet(120, 1, 'twice'));
  const isLast = (message) => String(message.subarray(12)) === 'twice';
  while (!isLast(await b.next())) {
    // what the slow network still held
  }
  assert.ok(Date.now() - before >= 99);
  assert.ok(isLast(await b.next()));

  // The system may give its port to somebody else.
  await relay.setNetwork('in', { loss: 1 }, 'a');
  await a.ask(request(ALLOCATE, [token({ device: 'c' })]));
});

testRelay('a wire joins two places', [], async (relay, join) => {
  const [a, b] = [join(), join()];
  for (const { socket } of [a, b]) {
    socket.bind(0, '127.0.0.1');
    await once(socket, 'listening');
  }
  const place = ({ socket }) => `127.0.0.1:${socket.address().port}`;
  const { ports } = await relay.tell(`wire ${place(a)} ${place(b)}`);
  a.socket.send('to b', ports[1], '127.0.0.1');
  const [message, from] = await once(b.socket, 'message', { signal: AbortSignal.timeout(5000) });
  assert.strictEqual(String(message), 'to b');
  assert.strictEqual(from.port, ports[0]);
});
