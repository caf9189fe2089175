'use strict';

// What the server of a group call tells clients by itself: how they share out their video. Both ends know its keys.

const { hkdfSync, randomBytes } = require('node:crypto');

const SALT_SIZE = 14;

/** The service gives one to each client, in base64. */
const makeSecret = () => randomBytes(SALT_SIZE + 16);

/** The salt makes the key under which the rest of the secret is derived. */
function deriveKey(secret, name, size) {
  const salt = hkdfSync('sha256', secret.subarray(0, SALT_SIZE), Buffer.alloc(32), `${name} salt`, 32);
  return Buffer.from(hkdfSync('sha256', secret.subarray(SALT_SIZE), Buffer.from(salt), `${name} key`, size));
}
const tagKey = (secret) => deriveKey(secret, 'trov auth', 32);
const reportKey = (secret) => deriveKey(secret, 'hbh srtcp', 30);

/** Feedback of the application's own kind, as text for the relay. */
function writeReport(content) {
  const packet = Buffer.alloc(12 + Math.ceil(content.length / 4) * 4);
  packet.writeUInt16BE(0x8FCE, 0);
  packet.writeUInt16BE(packet.length / 4 - 1, 2);
  packet.writeUInt32BE(1, 4);
  content.copy(packet, 12);
  return packet.toString('hex');
}

function writeNumber(value) {
  const bytes = [];
  for (; value > 127n; value >>= 7n)
    bytes.push(Number(value & 127n) | 128);
  return [...bytes, Number(value)];
}
const numberField = (index, value) => [index << 3, ...writeNumber(BigInt(value))];
const messageField = (index, bytes) => [index << 3 | 2, ...writeNumber(BigInt(bytes.length)), ...bytes];

/** For each of the two own streams { bitrate, pids }: its bits per second, and who gets it. */
function writeAllocation(participants, streams) {
  const message = [
    ...messageField(1, numberField(2, participants)),
    ...streams.flatMap(({ bitrate, pids }, i) => messageField(2 + i, [
      ...numberField(1, bitrate), ...numberField(2, pids.reduce((bits, pid) => bits | 1n << BigInt(pid), 0n))])),
  ];
  return writeReport(Buffer.from([...Buffer.from('SBWA'), message.length >> 8, message.length & 255, ...message]));
}

/** For the only stream: its bits per second. */
function writeEstimate(bitrate) {
  const exponent = Math.max(0, Math.ceil(Math.log2((bitrate + 1) / 2 ** 18)));
  const mantissa = Math.floor(bitrate / 2 ** exponent);
  const content = Buffer.alloc(12);
  content.write('REMB');
  content.writeUInt32BE((1 << 24 | exponent << 18 | mantissa) >>> 0, 4);
  content.writeUInt32BE(1, 8);
  return writeReport(content);
}

module.exports = { makeSecret, tagKey, reportKey, writeAllocation, writeEstimate };
