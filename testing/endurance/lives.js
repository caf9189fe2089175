'use strict';

// People with one phone or two who call each other, come together and part at random, while stanzas are late, doubled and
// out of order, networks fail, and applications stand still or are killed. At quiet moments all phones have to agree:
// everybody shows, hears and sees whom he should, and nobody else.

const { setTimeout: pause } = require('node:timers/promises');
const { Person } = require('../service/people.js');
const { USERS, deviceOf } = require('../service/stanza.js');

const [FREE, CALLS, RINGS_THERE, RINGS, ACTIVE] = [0, 1, 2, 3, 6];
const [ON, ASKS, CAMERA_OFF] = [1, 3, 6];  // states of video
const CONNECTED = 1;
const [REFUSED, STATE_CHANGED, NOTHING_COMES, NOTHING_GOES] = [11, 16, 41, 42];

const LATEST = 1200;  // ms, for a stanza
const LONGEST_RINGING = 15000;
const PATIENCE = 15000;
const LONG_AWAY = 40000;  // longer than anybody waits for media
const PATIENCE_AFTER_KILL = 50000;  // until nobody waits any longer for the one who was killed: that takes 45 s
const BAD_NETWORKS = [{ loss: 0.15, delay: 50, jitter: 50 }, { loss: 1 }, { rate: 60000, queue: 300 }];

/** Services differ. With the second and third, a phone on which somebody talks tells him of other calls. */
const SETTINGS = [
  {},
  { options: { enable_pending_call: 1 } },
  { options: { enable_pending_call: 1, disable_p2p: 1 } },
  { sfu: { enable_trov_sfu: 1 } },
  { options: { enable_webrtc_compatibility: 1 } },
];

/** The same numbers for the same seed. */
function makeChance(seed) {
  let state = seed % 2147483647 || 1;
  const int = (count) => (state = (state * 48271) % 2147483647) % count;
  return { int, anyOf: (list) => list[int(list.length)] };
}

/** A phone with an application that does what such applications do by themselves. */
class Phone extends Person {
  constructor(service, voice, folder, device, { note, fault }) {
    super(service, voice, folder, device, { LOG: 'video capture stream (started|stopped)' });
    Object.assign(this, { name: device, note, fault, lastKill: 0, outbox: Promise.resolve() });
    this.listen();
  }

  async kill() {
    this.lastKill = Date.now();
    clearTimeout(this.timer);
    this.host.removeAllListeners('error');
    await super.kill();
  }

  get state() {
    return this.host.states.at(-1) ?? FREE;
  }

  listen() {
    const { host } = this;
    this.hasCamera = false;
    host.on('error', ({ message }) => this.fault(message));
    host.on('log', (line) => { this.hasCamera = line.includes('started'); });
    host.on('event', (id, payload, info, name) => {
      this.shown = info;
      if (id === STATE_CHANGED)
        this.note(`    ${this.name} has state ${payload.call_state} ${payload.call_id}`);
      else if (!/statistics|Field stats|Voip settings/i.test(name))
        this.note(`    ${this.name}: ${name.replace('EVENT: ', '')}`);
      if (id === STATE_CHANGED)
        this.watchRinging(payload);
      if (id === REFUSED)
        this.press('end', true, this.started);
      if ([NOTHING_COMES, NOTHING_GOES].includes(id))
        this.press('end', true, info?.call_id);
    });
  }

  watchRinging({ call_state: state, call_id: id }) {
    clearTimeout(this.timer);
    if ([CALLS, RINGS_THERE].includes(state))
      this.timer = setTimeout(() => this.press('end', true, id), LONGEST_RINGING);
  }

  async press(name, ...details) {
    this.note(`${this.name} ${name} ${details}`);
    const status = await this.host.run(name, ...details).catch((error) => error.message);
    if (status !== 0)
      this.note(`    ${this.name} ${name}: ${status}`);
    const { events } = this.host;
    let count;
    do {
      count = events.length;
      this.shown = await this.info();  // what he did himself needs no event
    } while (events.length > count);  // one that came meanwhile may know more
  }

  /** Whom the service doesn't list is in no call, whatever his phone still shows. */
  async info() {
    const none = { call_state: FREE, participants: [] };
    const info = await this.host.call('getCallInfo').catch(() => none);
    return info.call_state === ACTIVE && !selfIn(info) ? none : info;
  }
}

const selfIn = ({ participants }) => participants.find((each) => each.is_self);
const nameIn = ({ device_raw_jid: jid }) => deviceOf(jid);

/** All phones, and what happens to them. */
class World {
  constructor(service, phones, { int, anyOf }) {
    Object.assign(this, { service, phones, int, anyOf, calls: 0, running: new Set() });
  }

  /** What its user may do with it now, the likely things several times. */
  buttonsOf(phone, info) {
    const { int } = this;
    const press = (...details) => () => phone.press(...details);
    const end = press('end', true, info.call_id);
    const others = this.phones.filter(({ user }) => user !== phone.user);
    if (info.call_state === FREE)
      return [() => this.call(phone, others)];
    if (info.call_state === RINGS)
      return [...Array(4).fill(press('acceptCall', true, int(4) > 0)), press('rejectCall')];
    const absent = others.filter(({ user }) => !info.participants.some((each) => Number(each.jid.user) === user));
    if (info.call_state !== ACTIVE) {
      const isCalling = [CALLS, RINGS_THERE].includes(info.call_state);
      return [end, () => {}, () => (isCalling && absent.length > 0 ? this.invite(phone, this.anyOf(absent).user) : null)];
    }
    const own = selfIn(info);
    const buttons = [end, press('mute', !own.is_muted), press('updateNetworkMedium', 1 + int(3), 1200 + int(200))];
    if (absent.length > 0)
      buttons.push(...Array(3).fill(() => this.invite(phone, this.anyOf(absent).user)));
    if (info.video_enabled && [ON, CAMERA_OFF].includes(own.video_state))
      buttons.push(press(own.video_state === ON ? 'videoTurnCameraOff' : 'videoTurnCameraOn'));
    else if (own.video_state === ASKS)
      buttons.push(press('videoCancelUpgrade', 0));
    else if (info.participants.some((each) => each.video_state === ASKS))
      buttons.push(press('videoAcceptUpgrade', true, int(3) > 0), press('videoRejectUpgrade', 0));
    else if (info.participants.length === 2)
      buttons.push(press('videoRequestUpgrade'));
    return buttons;
  }

  async call(phone, others) {
    const users = [...new Set(others.map(({ user }) => user))].sort(() => this.int(3) - 1).slice(0, 1 + this.int(3));
    const id = `C${this.int(10)}-${++this.calls}`;  // of two who call each other, the lower id wins
    const withVideo = this.int(2) === 0;
    phone.note(`${phone.name} calls ${users}: ${id}${withVideo ? ' with video' : ''}`);
    const called = others.filter(({ user }) => users.includes(user)).map(({ host }) => host);
    await phone.host.startCall(id, called, withVideo);
    await phone.host.run('setScreenSize', 640, 480);  // by its answer, the call has begun
    if ((await phone.info()).call_id === id)  // and nobody had called meanwhile
      phone.started = id;
  }

  invite(phone, user) {
    const devices = this.phones.filter((each) => each.user === user).map(({ host }) => host.device);
    return phone.press('inviteToGroupCallMD', `${user}@${USERS}`, devices);
  }

  /** What nobody wants. */
  async befall(phone) {
    const { service, int } = this;
    const happens = this.anyOf([
      async function loses() {
        const network = this.anyOf(BAD_NETWORKS);
        for (const way of ['in', 'out'])
          await service.relay.setNetwork(way, network, phone.name);
        await pause(int(6) === 0 ? LONG_AWAY : 1000 + int(5000));
        for (const way of ['in', 'out'])
          await service.relay.setNetwork(way, {}, phone.name);
      },
      async function isWithoutService() {
        const time = int(4) === 0 ? LONG_AWAY : int(4000);
        phone.isBackAt = Date.now() + time;
        await pause(time);
      },
      async function sleeps() {
        phone.host.process.kill('SIGSTOP');
        await pause(int(7000));
        phone.host.process.kill('SIGCONT');
      },
      async function isKilled() {
        await phone.kill();
        await pause(int(3000));
        phone.start();
        phone.listen();
        await this.watch(phone);
      },
    ]);
    phone.isBusy = true;
    phone.note(`${phone.name} ${happens.name}`);
    await happens.call(this);
    phone.note(`    ${phone.name} ${happens.name} no more`);
    phone.isBusy = false;
  }

  watch(phone) {
    const users = new Set(this.phones.map(({ user }) => user).filter((user) => user !== phone.user));
    return phone.host.watch([...users].map((user) => `${user}@${USERS}`));
  }

  /** Something happens. It may go on while other things do. */
  async step() {
    const phone = this.anyOf(this.phones.filter(({ isBusy }) => !isBusy));
    if (!phone)
      return;
    const isBad = this.int(12) === 0;
    const what = isBad ? this.befall(phone) : this.anyOf(this.buttonsOf(phone, await phone.info()))();
    const running = Promise.resolve(what)
      .catch(({ message }) => phone.note(`    ${phone.name}: ${message}`))  // it was killed meanwhile
      .finally(() => this.running.delete(running));
    this.running.add(running);
    if (!isBad && this.int(4) > 0)  // else the next one presses something at the same moment
      await running;
  }

  /** Questions that are open at last are answered. */
  async answerAll() {
    for (const phone of this.phones) {
      const info = await phone.info();
      if (info.call_state === RINGS)
        await phone.press(...this.anyOf([['acceptCall', true, true], ['rejectCall']]));
      else if (info.call_waiting_info?.type === 1)
        await phone.press('end', true, info.call_id);  // then the other one rings
      else if (info.participants.some((each) => !each.is_self && each.video_state === ASKS))
        await phone.press('videoAcceptUpgrade', true, true);
    }
  }

  /** All that doesn't fit together. */
  async findFaults() {
    const infos = new Map(await Promise.all(this.phones.map(async (phone) => [phone, await phone.info()])));
    const seen = new Map(await Promise.all(this.phones.map(async (phone) => [phone, (await phone.seen()).map(({ user }) => user)])));
    const faults = [];
    for (const [phone, info] of infos) {
      const expect = (is, should, text) => is === should || faults.push(`${phone.name} ${text}: ${is}, not ${should}`);
      const isActive = info.call_state === ACTIVE;
      const partners = this.phones.filter((each) => (
        isActive && each !== phone && infos.get(each).call_id === info.call_id && infos.get(each).call_state === ACTIVE));
      const ownVideo = isActive ? selfIn(info).video_state : 0;
      const listed = info.participants.filter((each) => each.state === CONNECTED && !each.is_self);
      expect(isActive ? partners.length > 0 : info.call_state === FREE, true, `fits into state ${info.call_state}`);
      expect(phone.state, info.call_state, 'told its state');
      expect(phone.hasCamera, ownVideo === ON, 'has the camera open');
      expect(`${isActive ? listed.map(nameIn).sort() : ''}`, `${partners.map(({ name }) => name).sort()}`, 'lists');

      const speakers = partners.filter((each) => !selfIn(infos.get(each)).is_muted);
      expect(`${phone.heard(1)}`, `${speakers.map(({ voice }) => voice).sort()}`, 'hears');
      const shown = partners.filter((each) => selfIn(infos.get(each)).video_state === ON);
      expect(`${seen.get(phone).sort()}`, `${shown.map(({ user }) => user).sort()}`, 'sees');
      for (const partner of partners) {
        const real = selfIn(infos.get(partner));
        for (const source of [info, phone.shown]) {
          const told = source?.participants.find((each) => nameIn(each) === partner.name);
          expect(Boolean(told?.is_muted), Boolean(real.is_muted), `shows ${partner.name} as muted`);
          expect(told?.video_state, real.video_state, `shows the video of ${partner.name}`);
        }
      }
    }
    return faults;
  }

  /** Waits until all fits; else tells what doesn't. */
  async settle() {
    await Promise.all(this.running);
    const quiet = Date.now();
    const lastKill = Math.max(...this.phones.map((phone) => phone.lastKill));
    // Whoever rings for him may answer only now.
    const end = quiet + (quiet - lastKill < PATIENCE_AFTER_KILL ? PATIENCE_AFTER_KILL : PATIENCE);
    let faults;
    do {
      await this.answerAll();
      await Promise.all(this.phones.map((phone) => phone.seen()));  // from now on pictures count
      await pause(1500);
      faults = await this.findFaults();
    } while (faults.length > 0 && Date.now() < end);
    return faults;
  }

  async endAll() {
    for (let i = 0; i < 3; i++) {
      await Promise.all(this.phones.map(({ host }) => host.run('end', true)));
      await pause(LATEST);
    }
  }
}

/** Every second of them has two phones. With two people, all calls are between two. */
async function randomLives({ service, ledger, minutes, people: count, seed }) {
  const chance = makeChance(seed);
  const settings = chance.anyOf(SETTINGS);
  service.setParameters(settings);
  ledger.say(`seed ${seed}, settings of the service: ${JSON.stringify(settings)}`);
  const { int } = chance;
  const history = [];
  const began = Date.now();
  const note = (text) => history.push(`${((Date.now() - began) / 1000).toFixed(2).padStart(8)} ${text}`);
  const fault = (text) => {
    note(text);
    console.log(history.join('\n'));  // nothing more may come: an engine is gone
    ledger.fault(text);
  };
  const folder = Person.makeFolder();
  const devices = Array.from({ length: count }, (_, i) => [`${1001 + i}:0`, ...(i % 2 === 0 ? [`${1001 + i}:1`] : [])]).flat();
  const phones = devices.map((device, voice) => new Phone(service, voice, folder, device, { note, fault }));
  const world = new World(service, phones, chance);
  service.removeAllListeners('refusal');  // late stanzas may be refused
  service.on('refusal', ({ tag, from, to, status }) => note(`    ${to} refuses "${tag}" of ${from}: ${status}`));
  const awayFor = (device) => Math.max(0, (phones.find(({ name }) => name === device)?.isBackAt ?? 0) - Date.now());
  service.route = ({ way, to }) => {
    const delays = [int(int(LATEST)), ...(int(8) === 0 && way !== 'ack' ? [int(LATEST)] : [])];
    if (way === 'message' && int(100) === 0)
      delays.push(LONG_AWAY);  // once more, when nobody thinks of it any longer
    return delays.map((delay) => awayFor(to) + delay);
  };
  // What a phone tells without the service waits in it, and is lost with it.
  const receive = service.receive.bind(service);
  service.receive = (sender, ...stanza) => {
    const phone = phones.find(({ name }) => name === sender);
    const { process } = phone.host;
    phone.outbox = phone.outbox.then(async () => {
      await pause(awayFor(sender));
      if (process.connected)
        receive(sender, ...stanza);
    });
  };
  await Promise.all(phones.map((phone) => world.watch(phone)));

  for (let round = 1; Date.now() - began < 60000 * minutes; round++) {
    history.length = 0;
    for (let i = 5 + int(20); i > 0; i--) {
      await world.step();
      await pause(int(4) === 0 ? 0 : int(900));
    }
    const faults = await world.settle();
    ledger.say(`round ${round}: ${phones.filter(({ state }) => state === ACTIVE).length} phones talk`);
    if (faults.length > 0)
      console.log(history.join('\n'));
    faults.forEach((text) => ledger.fault(`round ${round}: ${text}`));
    if (faults.length > 0 || int(3) === 0)
      await world.endAll();
  }
  await world.endAll();
  for (const { name, state } of phones)
    if (state !== FREE)
      ledger.fault(`${name} isn't free when all have hung up`);
}

module.exports = { makeChance, randomLives };
