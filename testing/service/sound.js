'use strict';

// What somebody says, and what of it the other side hears.

const fs = require('node:fs');
const path = require('node:path');

const ALSA = '/usr/share/sounds/alsa';  // recorded words, from Debian's alsa-utils
const SENTENCES = [['Front_Center', 'Front_Left', 'Front_Right'], ['Rear_Center', 'Rear_Left', 'Rear_Right']];

// For comparing, in samples of that rate.
const RATE = 8000;
const PIECE = RATE / 10;
const LONGEST_DELAY = 2 * RATE;

/** The samples of the first channel of a WAV file, and how many there are a second. */
function readWav(file) {
  const bytes = fs.readFileSync(file);
  if (bytes.toString('latin1', 0, 4) !== 'RIFF' || bytes.toString('latin1', 8, 12) !== 'WAVE')
    throw new Error(`${file} is no WAV file`);
  let format;
  for (let at = 12; at + 8 <= bytes.length;) {
    const name = bytes.toString('latin1', at, at + 4);
    const size = bytes.readUInt32LE(at + 4);
    const data = bytes.subarray(at + 8, at + 8 + size);
    if (name === 'fmt ') {
      format = { coding: data.readUInt16LE(0), channels: data.readUInt16LE(2), rate: data.readUInt32LE(4), bits: data.readUInt16LE(14) };
      if (format.bits !== 16 || ![1, 0xFFFE].includes(format.coding))
        throw new Error(`${file} has no plain 16-bit samples`);
    } else if (name === 'data' && format) {
      const samples = new Int16Array(Math.floor(data.length / 2 / format.channels));
      for (let i = 0; i < samples.length; i++)
        samples[i] = data.readInt16LE(2 * i * format.channels);
      return { rate: format.rate, samples };
    }
    at += 8 + size + size % 2;
  }
  throw new Error(`${file} has no sound`);
}

function writeWav(file, { rate, samples }) {
  const header = Buffer.alloc(44);
  header.write('RIFF', 0);
  header.writeUInt32LE(36 + 2 * samples.length, 4);
  header.write('WAVEfmt ', 8);
  [[16, 4], [1, 2], [1, 2], [rate, 4], [2 * rate, 4], [2, 2], [16, 2]].reduce(
    (at, [value, size]) => header.writeUIntLE(value, at, size), 16);
  header.write('data', 36);
  header.writeUInt32LE(2 * samples.length, 40);
  fs.writeFileSync(file, Buffer.concat([header, Buffer.from(samples.buffer, samples.byteOffset, 2 * samples.length)]));
}

/** One of two spoken sentences. */
function sentence(number) {
  const words = SENTENCES[number].map((name) => readWav(path.join(ALSA, `${name}.wav`)));
  return { rate: words[0].rate, samples: Int16Array.from(words.flatMap(({ samples }) => [...samples])) };
}

/** The microphone of the engine whose devices use that folder says it, and this waits until it has. */
async function say(folder, sound) {
  const file = path.join(folder, 'says.wav');
  writeWav(`${file}.new`, sound);
  fs.renameSync(`${file}.new`, file);
  await new Promise((resolve) => { setTimeout(resolve, 1000 * sound.samples.length / sound.rate); });
}

/** With fewer samples a second; each is the average of those that it stands for. */
function coarse({ rate, samples }) {
  const result = new Float32Array(Math.floor(samples.length * RATE / rate));
  for (let i = 0; i < result.length; i++) {
    const first = Math.floor(i * rate / RATE);
    const end = Math.max(first + 1, Math.floor((i + 1) * rate / RATE));
    for (let j = first; j < end; j++)
      result[i] += samples[j] / (end - first);
  }
  return result;
}

const energy = (samples, at) => samples.subarray(at, at + PIECE).reduce((sum, sample) => sum + sample * sample, 0);

/** Where a piece of what was said comes out: after how many samples, and how like it is, up to 1. */
function findPiece(said, heard, at) {
  const piece = said.subarray(at, at + PIECE);
  const loudness = energy(said, at);
  let around = energy(heard, at);
  const best = { delay: 0, likeness: 0 };
  for (let delay = 0; delay < LONGEST_DELAY && at + delay + PIECE < heard.length; delay++) {
    let product = 0;
    for (let i = 0; i < PIECE; i++)
      product += piece[i] * heard[at + delay + i];
    const likeness = product / Math.sqrt(loudness * Math.max(around, 1));
    if (likeness > best.likeness)
      Object.assign(best, { delay, likeness });
    around += heard[at + delay + PIECE] ** 2 - heard[at + delay] ** 2;
  }
  return best;
}

/**
 * Compares what one side said with what the other one heard; both began at the same moment. Milliseconds: `first` from
 * that moment to the first sound, `delay` from mouth to ear. `lost` is the share of the pieces that didn't come through.
 */
function compare(saidFile, heardFile) {
  const said = coarse(readWav(saidFile));
  const heard = coarse(readWav(heardFile));
  const loudest = said.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0);
  const found = [];
  for (let at = 0; at + PIECE < said.length; at += PIECE)
    if (energy(said, at) > PIECE * (loudest / 10) ** 2)
      found.push({ at, ...findPiece(said, heard, at) });
  const whole = found.filter(({ likeness }) => likeness > 0.5);
  if (whole.length === 0)
    return { first: null, delay: null, lost: 1 };
  const delays = whole.map(({ delay }) => delay).sort((a, b) => a - b);
  const toMsec = (samples) => Math.round(1000 * samples / RATE);
  return {
    first: toMsec(whole[0].at + whole[0].delay),
    delay: toMsec(delays[Math.floor(delays.length / 2)]),
    lost: 1 - whole.length / found.length,
  };
}

module.exports = { compare, readWav, say, sentence };
