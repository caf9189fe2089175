'use strict';

// Figures of a measured call (measured_call.js). Seconds count from the moment when both were in the call.

const { median } = require('./median.js');
const { SPOKEN_SHARE } = require('./timed_sound.js');

const FREEZE = 500;  // ms
const NEVER = Infinity;

const highest = (values) => values.reduce((most, value) => Math.max(most, value), 0);
const within = (points, from, to = Infinity) => points.filter(({ at }) => at >= from && at < to);

// ---- for promises: each makes a function of the call ----

/** After how many seconds the video's target is so high. */
const reaches = (target) => ({ targets }) => targets.find((point) => point.target >= target)?.at ?? NEVER;

/** After how many seconds from the drop on the queue is shorter than that, and for a while. */
const queueFalls = (msec, drop) => ({ samples }) => {
  const WHILE = 5;
  const isShort = ({ queue }) => queue < msec;
  const first = within(samples, drop).find(({ at }) => within(samples, at, at + WHILE).every(isShort));
  return first ? first.at - drop : NEVER;
};

/** After how many seconds the target has again that share of what it was before the drop, or of `most`. */
const comesBack = (share, drop, end, most) => ({ targets }) => {
  const before = Math.min(most, median(within(targets, drop - 10, drop).map(({ target }) => target)));
  const back = within(targets, end).find(({ target }) => target >= share * before);
  return back ? back.at - end : NEVER;
};

const longestGap = (from) => ({ gaps }) => highest(within(gaps, from).map(({ length }) => length));

/** In percent of what was said. */
const soundLost = ({ gaps, seconds }) => gaps.reduce((sum, { length }) => sum + length, 0) / seconds / 10 / SPOKEN_SHARE;

/** Half a second or more without a new picture, from the first one on. */
function freezes({ views, samples }) {
  const times = [...(views.length > 0 ? views : [{ at: 0 }]).map(({ at }) => at), samples.at(-1).at];
  return times.slice(1)
    .map((end, i) => ({ at: times[i], length: 1000 * (end - times[i]) }))
    .filter(({ length }) => length >= FREEZE);
}

/** On average, in ms. */
const pictureInterval = (from) => ({ views, seconds }) => 1000 * (seconds - from) / within(views, from).length;

/** In seconds. */
const frozen = (from) => (call) => (
  within(freezes(call), from).reduce((sum, { length }) => sum + length, 0) / 1000);

// ---- for the table ----

const COLUMNS = [
  { title: 'target', unit: 'kbit/s', of: ({ targets, seconds }) => median(within(targets, seconds - 15).map(({ target }) => target)) / 1000 },
  { title: 'sent', unit: 'kbit/s', of: ({ samples }) => samples.reduce((sum, { sent }) => sum + sent, 0) / samples.length / 1000 },
  { title: 'queue', unit: 'ms', of: ({ samples }) => median(samples.map(({ queue }) => queue)) },
  { title: 'at worst', unit: 'ms', of: ({ samples }) => highest(samples.map(({ queue }) => queue)) },
  { title: 'picture late', unit: 'ms', of: ({ views }) => median(views.map(({ delay }) => delay)) },
  { title: 'sound late', unit: 'ms', of: ({ delays }) => median(delays.map(({ delay }) => delay)) },
  { title: 'freezes', unit: '', of: (call) => freezes(call).length },
  { title: 'longest', unit: 'ms', of: (call) => highest(freezes(call).map(({ length }) => length)) },
  { title: 'sound lost', unit: '%', digits: 1, of: soundLost },
  { title: 'longest gap', unit: 'ms', of: longestGap(0) },
];

module.exports = { COLUMNS, freezes, reaches, queueFalls, comesBack, longestGap, soundLost, pictureInterval, frozen };
