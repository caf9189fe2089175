'use strict';

// One video call on a network that is another one each minute.

const { setTimeout: pause } = require('node:timers/promises');
const { Person, talk } = require('../service/people.js');
const { USERS } = require('../service/stanza.js');
const { compareReports } = require('./reports.js');

const MINUTE = 60000;

const GOOD = {};
const GONE = { loss: 1 };

/** How each network is; some are gone for that many seconds in the middle of their minute. */
const NETWORKS = [
  ['a good network', GOOD],
  ['5 % loss', { loss: 0.05, delay: 30 }],
  ['300 kbit/s', { rate: 300000, delay: 40 }],
  ['jitter', { delay: 50, jitter: 100 }],
  ['3 s in a lift', GOOD, 3],
  ['20 % loss in bursts', { loss: 0.2, burst: 5, delay: 20 }],
  ['150 kbit/s', { rate: 150000, delay: 60 }],
  ['a satellite', { delay: 300, loss: 0.01 }],
  ['overtaking and doubled', { delay: 20, reordered: 0.1, doubled: 0.1 }],
  ['12 s in a tunnel', { delay: 50 }, 12],
  ['50 kbit/s', { rate: 50000, delay: 100 }],
];

async function setNetwork(service, conditions) {
  await service.relay.setNetwork('in', conditions);
  await service.relay.setNetwork('out', conditions);
}

/** What the other side is like, as somebody hears and sees it. */
async function notice(person) {
  const [view] = await person.host.observed();
  const hears = person.heard(5).length > 0;
  const sees = view.pictures === 0 ? 'nothing'
    : `${view.sizes.join(', ')}, ${view.rate.toFixed(1)}/s, ${view.delay} ms, ${view.freezes} freezes, at most ${view.longestGap} ms`;
  return { hears, pictures: view.pictures, text: `${person.user} ${hears ? 'hears' : 'hears nothing'}, sees ${sees}` };
}

async function longCall({ service, ledger, minutes }) {
  const people = Person.gather(service, 2);
  const hosts = people.map(({ host }) => host);
  await Promise.all(people.map(({ host }, i) => host.observe([`${people[1 - i].user}@${USERS}`])));

  const hangUp = async () => {
    await hosts[0].run('end', true);
    await Promise.all(hosts.map((host) => host.untilFree()));
    await pause(1000);
  };
  await talk(people, true, 'before');
  await pause(3000);
  await hangUp();
  await ledger.note(hosts, 'idle after a first call');
  const idle = ledger.looks.at(-1);

  await talk(people, true, 'long');
  await Promise.all(people.map(notice));  // from now on pictures count
  const first = ledger.looks.length;
  for (let minute = 0; minute < minutes; minute++) {
    const [name, conditions, gone = 0] = NETWORKS[minute % NETWORKS.length];
    const began = Date.now();
    await setNetwork(service, conditions);
    if (gone > 0) {
      await pause(MINUTE / 3);
      await setNetwork(service, GONE);
      await pause(1000 * gone);
      await setNetwork(service, conditions);
    }
    await pause(began + MINUTE - Date.now());
    await ledger.note(hosts, name);
    for (const person of people) {
      const { hears, pictures, text } = await notice(person);
      ledger.say(`  ${text}`);
      if (!hears || pictures === 0)
        ledger.fault(`${name}: ${text}`);
    }
  }
  const counts = await service.relay.counts();
  await setNetwork(service, GOOD);
  await hangUp();
  ledger.checkCourse(ledger.looks.slice(first), hosts.map(({ device }) => device));
  compareReports(ledger, hosts, counts);

  await ledger.note(hosts, 'idle again');
  await ledger.checkIdle(hosts, idle);
  await talk(people, true, 'after');
  await pause(5000);
  for (const person of people) {
    const { hears, pictures, text } = await notice(person);
    if (!hears || pictures === 0)
      ledger.fault(`the next call: ${text}`);
  }
  await hangUp();
}

module.exports = { longCall };
