'use strict';

const { test } = require('node:test');
const { setTimeout: pause } = require('node:timers/promises');
const { Person, talk } = require('./people.js');
const { Service } = require('./service.js');

const PATIENCE = 20000;

/** Waits until each of them hears exactly the others among these. */
async function untilTheyHear(listeners, speakers) {
  const usersFor = (listener) => speakers.filter((speaker) => speaker !== listener).map(({ user }) => user).join();
  const end = Date.now() + PATIENCE;
  for (let wrong; (wrong = listeners.find((listener) => listener.heard(1).join() !== usersFor(listener))); await pause(100))
    if (Date.now() > end)
      throw new Error(`${wrong.user} hears ${wrong.heard(1)}, not ${usersFor(wrong)}`);
}

const SETTINGS = {
  'as usual': {},
  'through a server that is told how they receive': { sfu: { enable_trov_sfu: 1 } },
};

for (const [name, settings] of Object.entries(SETTINGS)) {
  test(`several talk ${name}`, async () => {
    const service = await Service.start({ settings });
    const people = Person.gather(service, 4);
    const [ann, ben, cat, dan] = people;
    try {
      await talk(people);
      await untilTheyHear(people, people);

      await ben.host.run('mute', true);
      await untilTheyHear(people, [ann, cat, dan]);
      await ben.host.run('mute', false);

      // A bad link costs the others nothing.
      await service.relay.setNetwork('out', { rate: 5000, queue: 100 }, '1003:0');
      await untilTheyHear([ann, ben, dan], people);
      await service.relay.setNetwork('out', {}, '1003:0');
      await untilTheyHear(people, people);

      await ann.host.run('end', true);
      await untilTheyHear([ben, cat, dan], [ben, cat, dan]);
    } finally {
      await service.close();
    }
  });
}
