'use strict';

// Options that make the network of a call worse.

const CONDITIONS = {
  loss: (percent) => ({ loss: percent / 100 }),
  delay: (msec) => ({ delay: msec }),
  jitter: (msec) => ({ jitter: msec }),
  bandwidth: (kbit) => ({ rate: 1000 * kbit }),
};

/** What the options make of the network; nothing when there are none. */
function readConditions(values) {
  const chosen = Object.entries(CONDITIONS).filter(([name]) => values[name] !== undefined);
  const conditions = Object.assign({}, ...chosen.map(([name, toCondition]) => toCondition(Number(values[name]))));
  if (Object.values(conditions).some((value) => !(value >= 0)))
    throw new Error('--loss, --delay, --jitter and --bandwidth take a number');
  return conditions;
}

module.exports = { CONDITIONS, readConditions };
