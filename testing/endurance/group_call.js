'use strict';

// A group call where people come and go, mute, switch cameras off, and lose their network.

const { setTimeout: pause } = require('node:timers/promises');
const { Person, talk } = require('../service/people.js');
const { USERS } = require('../service/stanza.js');

const [RINGS, ACTIVE] = [3, 6];
const PATIENCE = 40000;
const BETWEEN_EVENTS = 3000;
const BETWEEN_LOOKS = 2000;
const MINUTE = 60000;
const CALL = 'group';

const BAD = { loss: 0.1, delay: 50, jitter: 50 };
const GONE = { loss: 1 };

const jidOf = ({ user }) => `${user}@${USERS}`;
const anyOf = (people) => people[Math.floor(Math.random() * people.length)];

/** Who is in the call, and what each does there. */
class Party {
  constructor(service, people, withVideo) {
    Object.assign(this, { service, people, withVideo });
    for (const person of people)
      Object.assign(person, { isThere: true, isMuted: false, isDark: !withVideo });
  }

  get present() {
    return this.people.filter(({ isThere }) => isThere);
  }
  get absent() {
    return this.people.filter(({ isThere }) => !isThere);
  }

  async setNetwork({ user }, conditions) {
    for (const way of ['in', 'out'])
      await this.service.relay.setNetwork(way, conditions, `${user}:0`);
  }

  async leave(person) {
    person.isThere = false;
    await person.host.run('end', true);
    await person.host.untilFree();
  }

  async comeBack(person) {
    const { host } = person;
    await anyOf(this.present).host.run('inviteToGroupCallMD', jidOf(person), [host.device]);
    await host.untilState(RINGS);
    await host.run('acceptCall', true, this.withVideo);
    await host.untilState(ACTIVE);
    Object.assign(person, { isThere: true, isMuted: false, isDark: !this.withVideo });
  }

  async mute(person) {
    person.isMuted = !person.isMuted;
    await person.host.run('mute', person.isMuted);
  }

  async turnCamera(person) {
    person.isDark = !person.isDark;
    await person.host.run(person.isDark ? 'videoTurnCameraOff' : 'videoTurnCameraOn');
  }

  async loseNetwork(person, conditions, seconds) {
    await this.setNetwork(person, conditions);
    await pause(1000 * seconds);
    await this.setNetwork(person, {});
  }

  /** Something happens to somebody; tells what. */
  async change() {
    const person = anyOf(this.present);
    const events = {
      ...this.present.length > 2 && { leaves: () => this.leave(person) },  // else the call would be over
      'mutes or speaks again': () => this.mute(person),
      'has a bad network for a while': () => this.loseNetwork(person, BAD, 5),
      'has no network for a while': () => this.loseNetwork(person, GONE, 4),
      ...this.withVideo && { 'turns the camera off or on': () => this.turnCamera(person) },
    };
    const comesBack = this.absent.length > 0 && Math.random() < 0.1 + this.absent.length / this.people.length;
    const [who, [what, happen]] = comesBack ? [this.absent[0], ['comes back', () => this.comeBack(this.absent[0])]]
      : [person, anyOf(Object.entries(events))];
    try {
      await happen();
    } catch (error) {
      error.message = `${who.user} ${what}: ${error.message}`;
      throw error;
    }
    return `${who.user} ${what}`;
  }

  /** Whom each should hear and see but doesn't, or the other way round. */
  async wrong() {
    const found = [];
    const compare = (person, verb, all, expected) => {
      const missing = expected.filter((user) => !all.includes(user));
      const tooMany = all.filter((user) => !expected.includes(user));
      if (missing.length > 0)
        found.push(`${person.user} doesn't ${verb} ${missing}`);
      if (tooMany.length > 0)
        found.push(`${person.user} still ${verb}s ${tooMany}`);
    };
    for (const person of this.present) {
      if (person.host.states.at(-1) !== ACTIVE)
        found.push(`${person.user} isn't in the call any more`);
      const others = this.present.filter((other) => other !== person);
      const usersOf = (people) => people.map(({ user }) => user);
      compare(person, 'hear', person.heard(), usersOf(others.filter(({ isMuted }) => !isMuted)));
      if (this.withVideo)
        compare(person, 'see', usersOf(await person.seen()), usersOf(others.filter(({ isDark }) => !isDark)));
    }
    return found;
  }

  /** Waits until everybody hears and sees whom they should; else tells what is wrong at last. */
  async settle() {
    const end = Date.now() + PATIENCE;
    await this.wrong();  // from now on pictures count
    let found;
    do {
      await pause(BETWEEN_LOOKS);
      found = await this.wrong();
    } while (found.length > 0 && Date.now() < end);
    return found;
  }
}

async function groupCall({ service, ledger, minutes, people: count, withVideo }) {
  const people = Person.gather(service, count);
  const hosts = people.map(({ host }) => host);
  if (withVideo)
    await Promise.all(people.map((person) => person.host.watch(people.filter((other) => other !== person).map(jidOf))));
  const everybodyEnds = async () => {
    for (const { host } of people) {
      await host.run('end', true);
      await host.untilFree();
    }
    await pause(2000);
  };
  await talk(people, withVideo, 'before');
  await pause(5000);
  await everybodyEnds();
  await ledger.note(hosts, 'idle after a first call');
  const idle = ledger.looks.at(-1);

  await talk(people, withVideo, CALL);
  const party = new Party(service, people, withVideo);
  const settle = async () => {
    const began = Date.now();
    const wrong = await party.settle();
    wrong.forEach((text) => ledger.fault(text));
    const seconds = Math.round((Date.now() - began) / 1000);
    ledger.say(`  ${party.present.length} people talk, ${wrong.length > 0 ? 'not all right yet' : 'all right'} after ${seconds} s`);
  };
  await settle();
  for (let minute = 0; minute < minutes; minute++) {
    for (const end = Date.now() + MINUTE; Date.now() < end; await pause(Math.random() * BETWEEN_EVENTS))
      ledger.say(`  ${await party.change().catch((error) => (ledger.fault(error.message), 'failed'))}`);
    await settle();
    await ledger.note(hosts, `${party.present.length} people`);
  }
  await everybodyEnds();
  await ledger.note(hosts, 'idle again');
  await ledger.checkIdle(hosts, idle);

  await talk(people, withVideo, 'next');
  const wrong = await new Party(service, people, withVideo).settle();
  wrong.forEach((text) => ledger.fault(`the next call: ${text}`));
  await everybodyEnds();
}

module.exports = { groupCall };
