'use strict';

const { test } = require('node:test');
const { setTimeout: pause } = require('node:timers/promises');
const { Person, talk } = require('./people.js');
const { writeAllocation } = require('./server_reports.js');
const { Service } = require('./service.js');
const { USERS } = require('./stanza.js');

const PATIENCE = 20000;
const RINGS = 3;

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

test('two who use published payload types hear each other when the sound comes before the answer', async () => {
  const settings = { options: { enable_webrtc_compatibility: 1 } };
  const service = await Service.start({ settings, route: ({ tag }) => [tag === 'accept' ? 500 : 0] });
  const people = Person.gather(service, 2);
  try {
    await talk(people);
    await untilTheyHear(people, people);
  } finally {
    await service.close();
  }
});

for (const enable_webrtc_compatibility of [0, 1]) {
  test(`somebody is called into a call of two${enable_webrtc_compatibility ? ' who use published payload types' : ''}`, async () => {
    const service = await Service.start({ settings: { options: { enable_webrtc_compatibility } } });
    const people = Person.gather(service, 3);
    const [ann, ben, cat] = people;
    try {
      await talk([ann, ben], true);
      await untilTheyHear([ann, ben], [ann, ben]);
      await ann.host.run('inviteToGroupCallMD', `${cat.user}@${USERS}`, [cat.host.device]);
      await cat.host.untilState(RINGS);
      await cat.host.run('acceptCall', true, true);
      await watchEachOther(people);
      await untilTheyHear(people, people);
      await untilTheySee(people);
    } finally {
      await service.close();
    }
  });
}

/** The acknowledgement of his answer brings relays, and names the caller alone. */
test('who answers before he has heard of somebody else in the call is heard by both', async () => {
  const isLate = ({ tag, to }) => tag === 'group_update' && to === '1003:0';
  const service = await Service.start({ route: (delivery) => [isLate(delivery) ? 500 : 0] });
  const people = Person.gather(service, 3);
  const [ann, ben, cat] = people;
  const equipment = service.equipment.bind(service);
  service.equipment = (call, device) => {
    const [relay, settings] = equipment(call, device);
    if (device === '1003:0')
      relay[1].peer_pid = 0;
    return [relay, settings];
  };
  try {
    await ann.host.startCall('C1', [cat.host]);
    await cat.host.untilState(RINGS);
    await ann.host.run('inviteToGroupCallMD', `${ben.user}@${USERS}`, [ben.host.device]);
    await ben.host.untilState(RINGS);
    await ben.host.run('acceptCall', true, false);
    await untilTheyHear([ann, ben], [ann, ben]);
    await cat.host.run('acceptCall', true, false);
    await untilTheyHear(people, people);
  } finally {
    await service.close();
  }
});

function watchEachOther(people) {
  const users = people.map(({ user }) => `${user}@${USERS}`);
  return Promise.all(people.map(({ host }, own) => host.watch(users.filter((_, i) => i !== own))));
}

/** Waits until each of them sees exactly the others among these. */
async function untilTheySee(watchers, shown = watchers) {
  const usersFor = (watcher) => shown.filter((person) => person !== watcher).map(({ user }) => user).join();
  const end = Date.now() + PATIENCE;
  for (const person of watchers) {
    await person.host.seen();  // from now on they count
    for (let seen; (seen = (await pause(500), await person.seen()).map(({ user }) => user).sort().join()) !== usersFor(person);)
      if (Date.now() > end)
        throw new Error(`${person.user} sees ${seen}, not ${usersFor(person)}`);
  }
}

async function talkWithVideo(people) {
  await talk(people, true);
  await watchEachOther(people);
}

test('several see each other, also when the server gives each one of two streams', async () => {
  const sfu = { enable_trov_sfu: 1, enable_trov_sfu_simulcast: 1, simulcast_delay_since_group_update_msec: 0 };
  const service = await Service.start({ settings: { sfu } });
  const people = Person.gather(service, 3);
  try {
    await talkWithVideo(people);
    await untilTheySee(people);
    await people.shift().host.run('end', true);
    await untilTheySee(people);
  } finally {
    await service.close();
  }
});

test('the server decides who sees whom, until it stops', async () => {
  const sfu = { enable_trov_sfu: 1, enable_trov_sfu_simulcast: 1, enable_hbh_srtp: 1, use_server_bwa: 1 };
  const service = await Service.start({ settings: { sfu }, hasKeys: true });
  const people = Person.gather(service, 3);
  const [ann, ben, cat] = people;
  try {
    await talkWithVideo(people);
    await untilTheySee(people);
    for (const [person, pids] of [[ann, [1]], [ben, [0]], [cat, [0, 1]]]) {
      const allocation = writeAllocation(people.length, [{ bitrate: 100_000, pids }, { bitrate: 0, pids: [] }]);
      await service.relay.tell(`report ${person.user}:0 ${allocation} 1000`);
    }
    await untilTheySee([ann, ben], people);
    await untilTheySee([cat], []);
    for (const { user } of people)
      await service.relay.tell(`report ${user}:0 -`);
    await untilTheySee(people);
  } finally {
    await service.close();
  }
});
