'use strict';

// A sound that tells the time: its pitch rises, and begins anew after a pause. So each moment that is heard tells when it
// was said, and what was never heard is lost. In pauses the engine can make up for delays, as it does when people talk.

const { readWav } = require('../service/sound.js');
const { median } = require('./median.js');

const RATE = 16000;
const PERIOD = 4000;  // ms
const SPOKEN = 3000;  // of it; the rest is a pause
const [LOWEST, HIGHEST] = [500, 1500];  // Hz, over the whole period
const SYLLABLES = 4;  // a second: a steady tone would be taken for noise

// For listening.
const COARSE_RATE = 8000;
const WINDOW = 30;  // ms
const STEP = 10;
const PITCHES = 120;
const QUIET = 200;
const STEADY = 5;  // steps
const BLIND = 60;  // around a pause
const SHORTEST_GAP = 40;

/** So many seconds of it. */
function timedSound(seconds) {
  const samples = new Int16Array(RATE * seconds);
  let phase = 0;
  for (let i = 0; i < samples.length; i++) {
    const time = i / RATE;
    const loudness = 2500 + 2200 * Math.sin(2 * Math.PI * SYLLABLES * time);
    phase += 2 * Math.PI * pitchAt(1000 * time) / RATE;
    // A room is never quite silent.
    samples[i] = 1000 * time % PERIOD < SPOKEN ? loudness * tone(phase) : 5 * Math.random() - 2;
  }
  return { rate: RATE, samples };
}

/** With overtones: codecs take a plain one for noise, too. */
const tone = (phase) => Math.sin(phase) + 0.5 * Math.sin(2 * phase) + 0.4 * Math.sin(4 * phase);

const pitchAt = (time) => LOWEST * (HIGHEST / LOWEST) ** (time % PERIOD / PERIOD);

function coarse({ rate, samples }) {
  const step = rate / COARSE_RATE;
  const result = new Float32Array(Math.floor(samples.length / step));
  for (let i = 0; i < result.length; i++) {
    const [first, end] = [Math.floor(i * step), Math.floor((i + 1) * step)];
    for (let j = first; j < end; j++)
      result[i] += samples[j] / (end - first);
  }
  return result;
}

const WAVES = Array.from({ length: PITCHES }, (_, number) => {
  const pitch = pitchAt((number + 0.5) * PERIOD / PITCHES);
  const size = COARSE_RATE * WINDOW / 1000;
  return Array.from({ length: size }, (_, i) => {
    const weight = 0.5 - 0.5 * Math.cos(2 * Math.PI * (i + 0.5) / size);
    const angle = 2 * Math.PI * pitch * i / COARSE_RATE;
    return [weight * Math.cos(angle), weight * Math.sin(angle)];
  }).reduce((waves, [cosine, sine], i) => {
    waves[0][i] = cosine;
    waves[1][i] = sine;
    return waves;
  }, [new Float32Array(size), new Float32Array(size)]);
});

/** Where in the period that sound lies, in ms; null when nothing is heard. */
function readTime(samples, at) {
  const size = WAVES[0][0].length;
  const strengths = WAVES.map(([cosines, sines]) => {
    let [real, imaginary] = [0, 0];
    for (let i = 0; i < size; i++) {
      real += samples[at + i] * cosines[i];
      imaginary += samples[at + i] * sines[i];
    }
    return 4 * Math.hypot(real, imaginary) / size;  // as loud as the wave is high
  });
  const loudest = strengths.reduce((best, strength, i) => (strength > strengths[best] ? i : best), 0);
  if (strengths[loudest] < QUIET)
    return null;
  // The top of the parabola through the loudest and its neighbours.
  const [before, top, after] = [-1, 0, 1].map((i) => strengths[Math.min(Math.max(loudest + i, 0), PITCHES - 1)]);
  const aside = before + after < 2 * top ? (before - after) / (2 * (before + after - 2 * top)) : 0;
  return (loudest + 0.5 + aside) * PERIOD / PITCHES;
}

/** When the sound began, in ms. */
function beginning(samples) {
  return 1000 * samples.findIndex((sample) => Math.abs(sample) > QUIET) / COARSE_RATE;
}

/**
 * Compares what was said with what was heard; both files began at the same moment, from which all times count, in ms.
 * `delays` are { at, delay }, and `gaps` { at, length } what of the sound was never heard.
 */
function listen(saidFile, heardFile) {
  const heard = coarse(readWav(heardFile));
  const began = beginning(coarse(readWav(saidFile)));
  const all = [];
  const end = 1000 * heard.length / COARSE_RATE - WINDOW;
  for (let at = Math.ceil(began / STEP) * STEP; at < end; at += STEP) {
    const time = readTime(heard, at * COARSE_RATE / 1000);
    const middle = at + WINDOW / 2;
    all.push({ at: middle, delay: time === null ? NaN : ((middle - began - time) % PERIOD + PERIOD) % PERIOD });
  }
  // Where a piece is missing, the engine draws out the sound before it: time stands still.
  const isGoingOn = (i) => Math.abs(all[i + STEADY]?.delay - all[i]?.delay) < STEADY * STEP / 2;
  const readings = all.filter(({ delay }, i) => (
    !Number.isNaN(delay) && Array.from({ length: STEADY + 1 }, (_, j) => i - j).some(isGoingOn)));
  const delays = withoutMisread(readings);
  return { delays, gaps: findGaps(delays, began) };
}

/** What stands in for lost sound may sound like another moment. */
function withoutMisread(delays) {
  const [AROUND, MOST] = [20, 500];  // readings, ms
  return delays.filter(({ delay }, i) => (
    Math.abs(delay - median(delays.slice(Math.max(i - AROUND, 0), i + AROUND + 1).map((other) => other.delay))) < MOST));
}

/** Pauses are none. */
function findGaps(delays, began) {
  const heard = delays.map(({ at, delay }) => at - delay).sort((a, b) => a - b);
  const countPauses = (time) => Math.floor((time - began + BLIND) / PERIOD);
  return heard.slice(1).flatMap((end, i) => {
    const first = heard[i];
    const pauses = countPauses(end) - countPauses(first);
    const length = end - first - STEP - pauses * (PERIOD - SPOKEN + BLIND);
    return length > SHORTEST_GAP ? [{ at: first, length }] : [];
  });
}

module.exports = { timedSound, listen, SPOKEN_SHARE: SPOKEN / PERIOD };
