'use strict';

const { setTimeout: pause } = require('node:timers/promises');

const PATIENCE = 15000;

/** Waits until each of them hears all others. */
async function untilTheyHear(people) {
  await pause(1000);  // what they heard before was another call
  const end = Date.now() + PATIENCE;
  const hearsAll = (person) => {
    const heard = person.heard(1);
    return people.every((other) => other === person || heard.includes(other.user));
  };
  for (; !people.every(hearsAll); await pause(50))
    if (Date.now() > end)
      throw new Error(`they don't hear each other: ${people.map((person) => `${person.user} hears [${person.heard(1)}]`).join(', ')}`);
}

module.exports = { untilTheyHear };
