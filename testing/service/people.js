'use strict';

// People who talk in one call, and what each of them hears and sees.
//
//     node people.js COUNT [video] [SETTINGS]     the settings are those of the service, in JSON

const { once } = require('node:events');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { setTimeout: pause } = require('node:timers/promises');
const { Service } = require('./service.js');
const { USERS } = require('./stanza.js');

const [RINGS, ACTIVE, OVER] = [3, 6, 0];
const FIRST_USER = 1001;
const MOST_PEOPLE = 32;
const SECONDS = 5;
const LONGEST_SILENCE = 2000;  // it writes twice a second
const LONGEST_SETTLING = 30;

/** Somebody with an engine, whose voice the others can tell from the rest. */
class Person {
  /** So many of them. The function tells what the engine of each has in its environment besides. */
  static gather(service, count, environmentOf = () => ({})) {
    const folder = Person.makeFolder();
    return Array.from({ length: count }, (_, number) => (
      new Person(service, number, folder, undefined, environmentOf(number))));
  }

  /** It is gone at the end. */
  static makeFolder() {
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'people-'));
    process.on('exit', () => fs.rmSync(folder, { recursive: true }));
    return folder;
  }

  /** `voice` is a number. Those who have several devices have one for each. */
  constructor(service, voice, folder, device = `${FIRST_USER + voice}:0`, environment = {}) {
    const [user, number] = device.split(':').map(Number);
    this.user = user;
    this.voice = FIRST_USER + voice;
    this.heardFile = path.join(folder, `${this.voice}`);
    this.start = () => { this.host = service.join(user, number, { VOICE: voice, HEARD: this.heardFile, ...environment }); };
    this.start();
  }

  /** The engine's process ends at once, wherever it is. `start` begins another one. */
  async kill() {
    const { host } = this;
    host.on('error', () => {});  // it tells that it is gone
    host.process.kill('SIGKILL');
    await once(host.process, 'exit');
  }

  /** The voices that were heard in at least half of the last seconds: users, where each has one device. */
  heard(seconds = SECONDS) {
    if (Date.now() - fs.statSync(this.heardFile).mtimeMs > LONGEST_SILENCE)
      return [];  // the speaker plays nothing any more
    const lines = fs.readFileSync(this.heardFile, 'utf8').split('\n').slice(-2 * seconds - 1, -1);  // empty in silence
    const times = new Map();
    for (const number of lines.join(' ').split(' ').filter(Boolean))
      times.set(number, (times.get(number) ?? 0) + 1);
    return [...times].filter(([, count]) => count >= seconds).map(([number]) => FIRST_USER + Number(number)).sort();
  }

  async seen() {
    const all = await this.host.seen();
    return all.filter(({ pictures }) => pictures > 0).map(({ user, pictures, width, height }) => (
      { user: Number(user.split('@')[0]), rate: Math.round(pictures / SECONDS), width, height }));
  }
}

/** All of them, or their names. */
function list(users, people) {
  if (users.length === people.length - 1 && people.length > 3)
    return `all ${users.length} others`;
  return users.length > 0 ? users.join(', ') : 'nobody';
}

/** Calls the others, who answer, and returns when all are in the call. */
async function talk([caller, ...others], withVideo = false, callId = 'C1') {
  await caller.host.startCall(callId, others.map(({ host }) => host), withVideo);
  await Promise.all(others.map(async ({ host }) => {
    await host.untilState(RINGS);
    await host.run('acceptCall', true, withVideo);
  }));
  await Promise.all([caller, ...others].map(({ host }) => host.untilState(ACTIVE)));
}

/** Waits until everybody hears all others, or for so long that they never will. */
async function settle(people) {
  const isHeard = (person) => person.heard(1).length === people.length - 1;
  for (let i = 0; i < LONGEST_SETTLING && !people.every(isHeard); i++)
    await pause(1000);
}

async function tell(people, withVideo) {
  for (const person of people) {
    console.log(`${person.user}  hears ${list(person.heard(), people)}`);
    if (!withVideo)
      continue;
    const seen = await person.seen();
    console.log(`      sees ${list(seen.map(({ user }) => user), people)}`);
    for (const { user, width, height, rate } of seen)
      console.log(`        ${user}: ${width} x ${height}, ${rate} pictures a second`);
  }
}

async function main(count, ...options) {
  if (!(count >= 2 && count <= MOST_PEOPLE))
    throw new Error(`so many people can't talk: give a number from 2 to ${MOST_PEOPLE}`);
  const withVideo = options[0] === 'video';
  const settings = JSON.parse(options[withVideo ? 1 : 0] ?? '{}');
  const service = await Service.start({ settings });
  service.on('refusal', ({ tag, to, status }) => {
    throw new Error(`the engine of ${to} refuses the stanza "${tag}" (status ${status})`);
  });
  const people = Person.gather(service, count);
  for (const { user, host } of people)
    host.on('log', (line) => console.log(`${user}  ${line.trimEnd()}`));
  console.log(`${count} people talk, each with an engine in a process of its own.\n`);
  await talk(people, withVideo);
  if (withVideo) {
    const users = people.map(({ user }) => `${user}@${USERS}`);
    await Promise.all(people.map(({ host }, own) => host.watch(users.filter((_, i) => i !== own))));
  }
  await settle(people);
  await Promise.all(people.map(({ host }) => host.seen()));  // from now on they count
  await pause(1000 * SECONDS);
  await tell(people, withVideo);

  for (const { host } of people) {
    await host.run('end', true);
    await host.untilState(OVER);
  }
  await service.close();
  console.log('\nThe call is over, as it should be.');
}

if (require.main === module) {
  process.on('uncaughtException', (error) => {
    console.error(`\nThe call failed: ${error.message}`);
    process.exit(1);
  });
  main(Number(process.argv[2]), ...process.argv.slice(3));
}

module.exports = { Person, talk };
