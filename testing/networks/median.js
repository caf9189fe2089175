'use strict';

/** Of numbers; NaN of none. */
function median(values) {
  const sorted = [...values].sort((a, b) => a - b);
  return sorted.length > 0 ? (sorted[sorted.length - 1 >> 1] + sorted[sorted.length >> 1]) / 2 : NaN;
}

module.exports = { median };
