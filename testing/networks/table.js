'use strict';

// The networks on which calls are tried, and what is promised there.

const { reaches, queueFalls, comesBack, longestGap, soundLost, pictureInterval, frozen } = require('./figures.js');

const KBIT = 1000;
const MBIT = 1000 * KBIT;

/**
 * `stages` are [second, conditions, way back]: from then on the network is so, in both directions unless the way back to
 * the caller is another one. Each way has a queue of one second that drops what no longer fits, and takes 20 ms, unless
 * the conditions say otherwise. `promises` are kept when the figure is at most `limit`.
 */
const NETWORKS = [
  { name: 'perfect', text: 'a perfect network', seconds: 45, stages: [[0, { delay: 0 }]] },
  {
    name: '20M', text: '20 Mbit/s', seconds: 45, stages: [[0, { rate: 20 * MBIT }]],
    promises: [{ text: 'the target reaches 800 kbit/s', unit: 's', limit: 30, of: reaches(800 * KBIT) }],
  },
  { name: '1M', text: '1 Mbit/s', seconds: 60, stages: [[0, { rate: MBIT }]] },
  {
    name: '300k', text: '300 kbit/s', seconds: 60, stages: [[0, { rate: 300 * KBIT }]],
    promises: [{ text: 'the target reaches 80 % of the link', unit: 's', limit: 20, of: reaches(240 * KBIT) }],
  },
  {
    name: '300k-short', text: '300 kbit/s with a queue of 200 ms', seconds: 60,
    stages: [[0, { rate: 300 * KBIT, queue: 200 }]],
  },
  {
    name: '300k-300ms', text: '300 kbit/s with a queue of 300 ms', seconds: 60,
    stages: [[0, { rate: 300 * KBIT, queue: 300 }]],
    promises: [
      { text: 'frozen after 15 s', unit: 's', limit: 2, of: frozen(15) },
      { text: 'of the voice is lost', unit: '%', limit: 1, of: soundLost },
    ],
  },
  {
    name: '150k', text: '150 kbit/s', seconds: 60, stages: [[0, { rate: 150 * KBIT }]],
    promises: [{ text: 'of the voice is lost', unit: '%', limit: 1, of: soundLost }],
  },
  {
    name: 'uplink', text: '250 kbit/s, and a free way back', seconds: 45, stages: [[0, { rate: 250 * KBIT }, {}]],
    promises: [
      { text: 'from one picture to the next after 15 s', unit: 'ms', limit: 77, of: pictureInterval(15) },
      { text: 'frozen after 15 s', unit: 's', limit: 2, of: frozen(15) },
      { text: 'of the voice is lost', unit: '%', limit: 1, of: soundLost },
    ],
  },
  {
    name: 'uplink-300ms', text: '250 kbit/s with a queue of 300 ms, and a free way back', seconds: 60,
    stages: [[0, { rate: 250 * KBIT, queue: 300 }, {}]],
    promises: [
      { text: 'frozen after 15 s', unit: 's', limit: 2, of: frozen(15) },
      { text: 'of the voice is lost', unit: '%', limit: 1, of: soundLost },
    ],
  },
  {
    name: 'drop', text: '2 Mbit/s, for 40 s only 300 kbit/s, 2 Mbit/s', seconds: 115,
    stages: [[0, { rate: 2 * MBIT }], [40, { rate: 300 * KBIT }], [80, { rate: 2 * MBIT }]],
    promises: [
      { text: 'after the drop the queue adds less than 300 ms', unit: 's', limit: 8, of: queueFalls(300, 40) },
      { text: 'the target is back at 80 %', unit: 's', limit: 30, of: comesBack(0.8, 40, 80, MBIT) },
    ],
  },
  {
    name: 'steps', text: '300 kbit/s, 150 kbit/s, 1 Mbit/s', seconds: 100,
    stages: [[0, { rate: 300 * KBIT }], [30, { rate: 150 * KBIT }], [60, { rate: MBIT }]],
  },
  { name: 'loss2', text: '2 % are lost', seconds: 60, stages: [[0, { loss: 0.02 }]] },
  {
    name: 'loss10', text: '10 % are lost', seconds: 90, stages: [[0, { loss: 0.1 }]],
    promises: [{ text: 'longest gap in the sound after 30 s', unit: 'ms', limit: 200, of: longestGap(30) }],
  },
  { name: 'loss25', text: '25 % are lost', seconds: 60, stages: [[0, { loss: 0.25 }]] },
  { name: 'bursts', text: '5 % are lost, ten in a row', seconds: 60, stages: [[0, { loss: 0.05, burst: 10 }]] },
  { name: 'far', text: '300 ms of delay, up to 100 ms more', seconds: 60, stages: [[0, { delay: 300, jitter: 100 }]] },
  { name: 'camera-off', text: '1 Mbit/s, the other camera is off', seconds: 60, stages: [[0, { rate: MBIT }]], otherCameraIsOff: true },
];

module.exports = { NETWORKS };
