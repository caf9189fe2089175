'use strict';

// A call whose people get other networks, and how long they miss each other.

const fs = require('node:fs');
const { setTimeout: pause } = require('node:timers/promises');
const { Relay } = require('../relay/relay.js');
const { Person, talk } = require('../service/people.js');
const { Service } = require('../service/service.js');
const { USERS } = require('../service/stanza.js');
const { untilTheyHear } = require('../endurance/hearing.js');
const { Internet } = require('./internet.js');

const FIRST_USER = 1001;
const OVER = 0;
const LIMIT = 5;  // s
const AFTERWARDS = 4;
const LONG = 30;
const GAP = 2;  // what is shorter may be a pause, or a busy computer
const LOOK = 250;  // ms
const PATIENCE = 30000;
const HEARD_EACH = 500;  // a line tells of so much

class MovingCall {
  constructor(change, count, withVideo) {
    Object.assign(this, { change, count, withVideo });
  }

  /** With `endsIn` the call ends so many seconds after the change has begun. */
  async run(endsIn) {
    const { change: { change, relays = 1, away = 0, limit = LIMIT } } = this;
    this.net = new Internet(Array.from({ length: this.count }, (_, i) => FIRST_USER + i), relays);
    try {
      await this.net.build();
      await this.connect();
      const changing = change(this);
      if (endsIn !== undefined) {
        changing.catch(() => {});  // its internet goes before it ends
        await pause(1000 * endsIn);
        return { ending: await this.hangUp() };
      }
      const load = away >= LONG ? await this.measureLoad() : 0;
      await changing;
      const way = Date.now();
      await pause(1000 * (limit + AFTERWARDS));
      return { limit, load, missed: await this.judge(way), ending: await this.hangUp() };
    } finally {
      this.close();
    }
  }

  /** Also when an engine hangs, or a change is still under way. */
  close() {
    clearInterval(this.watch);
    for (const { host } of this.people ?? []) {
      host.on('error', () => {});
      host.process.kill('SIGKILL');
    }
    this.service?.relays.forEach((relay) => relay.stop());
    this.net.close();
  }

  async connect() {
    const { net, change: { settings, rules = [], begin } } = this;
    const relays = await Promise.all(net.relays.map(({ command, addresses }) => Relay.startIn(command, addresses, ['everywhere'])));
    this.service = new Service(relays, { settings, commandOf: (user) => net.commandFor(user) });
    this.people = Person.gather(this.service, this.count);
    [this.ann, this.ben] = this.people;
    await begin?.(this);
    await net.block('rules', ...rules);
    await talk(this.people, this.withVideo);
    if (this.withVideo)
      for (const person of this.people)
        await person.host.watch(this.others(person).map(({ user }) => `${user}@${USERS}`));
    await untilTheyHear(this.people);
    await pause(5000);  // direct paths are found meanwhile
    this.perceived = new Map();
    this.watch = setInterval(() => this.look(), LOOK);
  }

  others(person) {
    return this.people.filter((other) => other !== person);
  }

  note(person, user, sense, ...times) {
    const key = `${person.user} ${sense} ${user}`;
    this.perceived.set(key, [...this.perceived.get(key) ?? [], ...times]);
  }
  /** It may come late on a busy computer: what people perceived since the last time counts from when they did. */
  look() {
    for (const person of this.people) {
      const lines = fs.readFileSync(person.heardFile, 'utf8').split('\n').slice(0, -1);
      const written = fs.statSync(person.heardFile).mtimeMs;
      for (const [i, line] of lines.entries())
        if (i >= (person.lines ?? lines.length))
          for (const number of line.split(' ').filter(Boolean))
            this.note(person, FIRST_USER + Number(number), 'hears', written - HEARD_EACH * (lines.length - 1 - i));
      person.lines = lines.length;
      if (this.withVideo)
        this.lookThroughEyesOf(person).catch(() => {});  // the call is over
    }
  }
  async lookThroughEyesOf(person) {
    const seen = await person.seen();
    const since = person.lastLook ?? Date.now();
    person.lastLook = Date.now();
    for (const { user } of seen)
      this.note(person, user, 'sees', since, person.lastLook);
  }

  /** Whoever isn't heard now may only be late, on a busy computer. */
  async judge(way) {
    let missed = this.findMissed(way);
    for (const end = Date.now() + PATIENCE; missed[0].seconds === Infinity && Date.now() < end; missed = this.findMissed(way))
      await pause(LOOK);
    return missed;
  }

  /** For how many seconds after that moment each missed somebody; the longest first. */
  findMissed(way) {
    this.look();
    const now = Date.now();
    return this.people.flatMap((person) => this.others(person).flatMap(({ user }) => (
      (this.withVideo ? ['hears', 'sees'] : ['hears']).map((sense) => {
        const what = `${person.user} ${sense} ${user}`;
        const times = [way - 1000 * GAP, ...(this.perceived.get(what) ?? []).filter((time) => time > way), now];
        const last = times.findLastIndex((time, i) => i > 0 && time - times[i - 1] > 1000 * GAP);
        return { what, seconds: last < 0 ? 0 : last === times.length - 1 ? Infinity : (times[last] - way) / 1000 };
      })))).sort((a, b) => b.seconds - a.seconds);
  }

  /** The busiest of Ben's threads, in percent of a core; his simulated camera draws pictures all the time. */
  async measureLoad() {
    const folder = `/proc/${this.ben.host.process.pid}/task`;
    const timeOf = (task) => {
      const [, name, rest] = /\((.*)\) (.*)/.exec(fs.readFileSync(`${folder}/${task}/stat`, 'utf8'));
      const [user, system] = rest.split(' ').slice(11, 13).map(Number);
      return name === 'camera' ? 0 : user + system;  // hundredths of a second
    };
    const look = () => new Map(fs.readdirSync(folder).flatMap((task) => {
      try {
        return [[task, timeOf(task)]];
      } catch {
        return [];  // it has just ended
      }
    }));
    await pause(10000);
    const before = look();
    await pause(10000);
    return Math.max(...[...look()].map(([task, time]) => (time - (before.get(task) ?? 0)) / 10));
  }

  /** How many seconds that takes. */
  async hangUp() {
    const began = Date.now();
    const { host } = this.ben;
    await Promise.race([host.run('end', true).then(() => host.untilState(OVER)), pause(20000)]);
    return (Date.now() - began) / 1000;
  }
}

module.exports = { MovingCall };
