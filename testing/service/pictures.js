'use strict';

// What somebody sees: figures, a still and a short film. The camera of the other side writes the time into its pictures.

const fs = require('node:fs');
const path = require('node:path');
const zlib = require('node:zlib');

const FREEZE = 500;  // ms
const FILM_RATE = 5;  // pictures a second
const FILM_WIDTH = 320;

const BITS = 32;

/** When the camera made the picture: bits of the time in ms, as squares across the middle. */
function readTime(luma, width, height) {
  const y = height >> 1;
  let time = 0;
  for (let bit = 0; bit < BITS; bit++) {
    const x = Math.floor(width * (bit + 0.5) / BITS);
    time = time * 2 + (luma[y * width + x] > 127 ? 1 : 0);
  }
  return time;
}

/** RGB of an NV12 picture, smaller by whole steps when it is wider than that. */
function toRgb(data, width, height, widest = Infinity) {
  const step = Math.max(1, Math.ceil(width / widest));
  const [columns, rows] = [Math.floor(width / step), Math.floor(height / step)];
  const rgb = Buffer.alloc(3 * columns * rows);
  const clamp = (value) => Math.max(0, Math.min(255, Math.round(value)));
  for (let row = 0, at = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++, at += 3) {
      const [x, y] = [column * step, row * step];
      const colours = width * height + (y >> 1) * width + (x & ~1);
      const light = 1.164 * (data[y * width + x] - 16);
      const [blue, red] = [data[colours] - 128, data[colours + 1] - 128];
      rgb[at] = clamp(light + 1.596 * red);
      rgb[at + 1] = clamp(light - 0.392 * blue - 0.813 * red);
      rgb[at + 2] = clamp(light + 2.017 * blue);
    }
  }
  return { width: columns, height: rows, rgb };
}

// ---- PNG: a film is one with several pictures, which browsers play ----

const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, value) => {
  for (let bit = 0; bit < 8; bit++)
    value = value & 1 ? 0xEDB88320 ^ (value >>> 1) : value >>> 1;
  return value;
});

function chunk(type, ...parts) {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), ...parts]);
  const crc = ~body.reduce((sum, byte) => CRC_TABLE[(sum ^ byte) & 255] ^ (sum >>> 8), ~0) >>> 0;
  const [length, check] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(body.length - 4);
  check.writeUInt32BE(crc);
  return Buffer.concat([length, body, check]);
}

function numbers(...values) {
  const bytes = Buffer.alloc(4 * values.length);
  values.forEach((value, i) => bytes.writeUInt32BE(value, 4 * i));
  return bytes;
}

function compress({ width, height, rgb }) {
  const lines = Buffer.alloc((3 * width + 1) * height);
  for (let y = 0; y < height; y++)
    rgb.copy(lines, y * (3 * width + 1) + 1, y * 3 * width, (y + 1) * 3 * width);
  return zlib.deflateSync(lines, { level: 3 });
}

/** All pictures have the size of the first. */
function writePng(file, pictures, rate = 1) {
  const [{ width, height }] = pictures;
  const chunks = [chunk('IHDR', numbers(width, height), Buffer.from([8, 2, 0, 0, 0]))];
  const isFilm = pictures.length > 1;
  if (isFilm)
    chunks.push(chunk('acTL', numbers(pictures.length, 0)));
  let sequence = 0;
  pictures.forEach((picture, i) => {
    if (isFilm)
      chunks.push(chunk('fcTL', numbers(sequence++, width, height, 0, 0), Buffer.from([0, 1, 0, rate, 0, 0])));
    const data = compress(picture);
    chunks.push(i === 0 ? chunk('IDAT', data) : chunk('fdAT', numbers(sequence++), data));
  });
  const signature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);
  fs.writeFileSync(file, Buffer.concat([signature, ...chunks, chunk('IEND')]));
}

/** Takes each picture that somebody sees. */
class Film {
  constructor(keepsPictures = true) {
    this.keepsPictures = keepsPictures;
    this.views = [];  // { at, delay, width, height }
    this.frames = [];
    this.last = null;
  }

  add(data, width, height) {
    const at = Date.now();
    const delay = ((at >>> 0) - readTime(data, width, height)) | 0;
    this.views.push({ at, delay, width, height });
    if (!this.keepsPictures)
      return;
    this.last = { data: Buffer.from(data.subarray(0, width * height * 3 / 2)), width, height };
    if (this.frames.length === 0 || at - this.frames.at(-1).at >= 1000 / FILM_RATE)
      this.frames.push({ at, ...toRgb(data, width, height, FILM_WIDTH) });
  }

  /** What there was until now; then it begins anew. `folder` gets the still and the film. */
  end(folder, name) {
    const { views, frames, last } = this;
    this.views = [];
    this.frames = [];
    if (views.length === 0)
      return { pictures: 0, views };
    if (folder) {
      writePng(path.join(folder, `${name}.png`), [toRgb(last.data, last.width, last.height)]);
      const [first] = frames;
      writePng(path.join(folder, `${name}-film.png`),
        frames.filter(({ width, height }) => width === first.width && height === first.height), FILM_RATE);
    }
    const gaps = views.slice(1).map(({ at }, i) => at - views[i].at);
    const delays = views.map(({ delay }) => delay).sort((a, b) => a - b);
    return {
      pictures: views.length,
      views,
      rate: views.length > 1 ? 1000 * (views.length - 1) / (views.at(-1).at - views[0].at) : 0,
      sizes: [...new Set(views.map(({ width, height }) => `${width} x ${height}`))],
      delay: delays[delays.length >> 1],
      worstDelay: delays.at(-1),
      freezes: gaps.filter((gap) => gap >= FREEZE).length,
      longestGap: Math.max(0, ...gaps),
    };
  }
}

module.exports = { Film };
