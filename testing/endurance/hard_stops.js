'use strict';

// An application that is stopped hard in mid-call, and starts again.

const { setTimeout: pause } = require('node:timers/promises');
const { Person, talk } = require('../service/people.js');
const { USERS } = require('../service/stanza.js');
const { untilTheyHear } = require('./hearing.js');

const [RINGS, ACTIVE] = [3, 6];
const PATIENCE = 40000;
const [NOTHING_COMES, PARTICIPANT_LEFT] = [41, 77];

async function hangUp(people) {
  for (const { host } of people)
    await host.run('end', true);
  await Promise.all(people.map(({ host }) => host.untilFree()));
}

/** Events may be far apart here. */
async function untilTold({ host }, id) {
  const before = host.events.length;
  for (const end = Date.now() + PATIENCE; !host.events.slice(before).some((event) => event.id === id); await pause(100))
    if (Date.now() > end)
      throw new Error(`the engine of ${host.device} waited in vain for event ${id}`);
}

/** What the others do when Ben is gone. */
const WAYS = {
  'the other one hangs up': async ([ann]) => ann.host.run('end', true),
  'the other one waits until nothing has come for long': async ([ann]) => {
    await untilTold(ann, NOTHING_COMES);
    await ann.host.run('end', true);
  },
  'two others go on and call him again': async ([ann, ben, cat]) => {
    await untilTold(ann, PARTICIPANT_LEFT);
    await untilTheyHear([ann, cat]);
    await ann.host.run('inviteToGroupCallMD', `${ben.user}@${USERS}`, [ben.host.device]);
    await ben.host.untilState(RINGS);
    await ben.host.run('acceptCall', true, false);
    await ben.host.untilState(ACTIVE);
    await untilTheyHear([ann, ben, cat]);
    await hangUp([ann, ben, cat]);
  },
};

async function hardStops({ service, ledger, calls }) {
  const people = Person.gather(service, 3);
  const [ann, ben, cat] = people;
  await talk(people, true, 'before');
  await untilTheyHear(people);
  await hangUp(people);
  await ledger.note([ann.host, cat.host], 'idle after a first call');
  const idle = ledger.looks.at(-1);

  for (let i = 0; i < calls; i++) {
    const [way, goOn] = Object.entries(WAYS)[i % 3];
    const those = i % 3 === 2 ? people : [ann, ben];
    const withVideo = i % 2 === 1;
    try {
      await talk(those, withVideo, `stopped${i}`);
      await pause(Math.random() * 3000);
      await ben.kill();
      ben.start();
      await goOn(people);
      await ann.host.untilFree();
      await talk([ben, ann], withVideo, `next${i}`);
      await untilTheyHear([ann, ben]);
      await hangUp([ann, ben]);
    } catch (error) {
      ledger.fault(`${way}: ${error.message}`);
      await hangUp(people);
    }
    await ledger.note([ann.host, cat.host], `idle: ${way}`);
  }
  await ledger.checkIdle([ann.host, cat.host], idle);
}

module.exports = { hardStops };
