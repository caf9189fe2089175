'use strict';

/** Runs the jobs, so many at a time. */
async function runAll(jobs, together) {
  const next = jobs.values();
  await Promise.all(Array.from({ length: together }, async () => {
    for (const job of next)
      await job();
  }));
}

module.exports = { runAll };
