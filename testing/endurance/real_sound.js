'use strict';

// The package as applications get it, on a sound server that does what real ones do.

const { once } = require('node:events');
const path = require('node:path');
const { setTimeout: pause } = require('node:timers/promises');
const { sentence } = require('../service/sound.js');
const { RATE, SoundServer } = require('../service/sound_server.js');
const { makeChance } = require('./lives.js');

const [RINGS, ACTIVE] = [3, 6];
const PACKAGE = path.join(__dirname, '../../build/plain/kovoip');
const QUIET = 100;

const ROOMS = [20, 120, 250];  // ms until the echo comes, besides what the server needs
const SETTLING = 5;  // seconds in which a new echo may be heard
const LEAST_DAMPING = 35;  // dB
const HICCUP = 700;  // ms
const LONGEST_HOLE = 1000;  // ms in all
const PATIENCE = 8000;  // ms until sound is back
const PAUSES = [0, 50, 300, 1000, 3000];  // ms

/** Two sentences, again and again. */
function speech(seconds) {
  const words = [0, 1].flatMap((number) => {
    const { rate, samples } = sentence(number);
    return Array.from({ length: samples.length * RATE / rate }, (_, i) => samples[i * rate / RATE]);
  });
  return Int16Array.from({ length: seconds * RATE }, (_, i) => words[i % words.length]);
}

/**
 * A tone that is never silent; its loudness changes, or it would be taken for noise. Who sings what he hears is taken
 * for an echo.
 */
function song(seconds, pitch = 440) {
  const turn = (frequency, i) => Math.sin(2 * Math.PI * frequency * i / RATE);
  return Int16Array.from({ length: seconds * RATE }, (_, i) => 8000 * turn(pitch, i) * (0.6 + 0.4 * turn(3, i)));
}

const median = (values) => [...values].sort((a, b) => a - b)[values.length >> 1];
const power = (samples) => samples.reduce((sum, sample) => sum + sample * sample, 1) / Math.max(samples.length, 1);

/** All silences of more than 50 ms between two sounds, in ms. */
function holes(samples) {
  const loud = [...samples.keys()].filter((i) => Math.abs(samples[i]) > QUIET);
  return loud.map((at, i) => (at - (loud[i - 1] ?? at)) * 1000 / RATE).filter((length) => length > 50).map(Math.round);
}

let calls = 0;
async function call(hosts, during) {
  const [caller, callee] = hosts;
  await caller.startCall(`C${++calls}`, [callee]);
  await callee.untilState(RINGS);
  await callee.run('acceptCall', true, false);
  await Promise.all(hosts.map((host) => host.untilState(ACTIVE)));
  await during();
  await caller.run('end', true);
  await Promise.all(hosts.map((host) => host.untilFree()));
}

/** The first one has loudspeakers: how loud does the other one hear himself? */
async function hearEcho(server, delay, ledger) {
  const loopback = server.control('load-module', 'module-loopback', 'source=speaker0.monitor', 'sink=room0',
    `latency_msec=${delay}`, 'adjust_time=0');
  const player = server.play('room1', speech(SETTLING + 10));
  await pause(1000 * SETTLING);
  const [played, echo] = await Promise.all([0, 1].map((number) => server.record(`speaker${number}`, 8000)));
  player.kill();
  server.control('unload-module', loopback);
  // In most seconds: on a busy computer the server itself stutters, and each time the canceller has to learn the room anew.
  const seconds = Array.from({ length: Math.floor(echo.length / RATE) }, (_, i) => {
    const [before, after] = [played, echo].map((samples) => power(samples.subarray(i * RATE, (i + 1) * RATE)));
    return Math.round(10 * Math.log10(before / after));
  });
  const damping = median(seconds);
  const text = `an echo after ${delay} ms comes back ${damping} dB weaker`;
  if (power(played) < QUIET ** 2 || damping < LEAST_DAMPING)
    ledger.fault(text);
  else
    ledger.say(text);
}

/** The other one has muted his headset by its own switch, and the server stands still for a moment. */
async function hearHoles(server, ledger) {
  const player = server.play('room0', song(30));
  await pause(3000);
  const heard = server.record('speaker1', 22000);
  await pause(15000);
  await server.standStill(HICCUP);
  const found = holes(await heard);
  player.kill();
  const text = `behind a muted headset, and a sound server that stands still for ${HICCUP} ms, these are missing: ${found} ms`;
  if (found.reduce((sum, length) => sum + length, 0) > LONGEST_HOLE)
    ledger.fault(text);
  else
    ledger.say(text);
}

/** What can happen to the devices of both, each of whom has two microphones in his room and two speakers. */
class DeviceLife {
  constructor(hosts, server, devices, chance) {
    Object.assign(this, { hosts, server, devices, chance });
    this.speakers = ['speaker0', 'speaker1'];  // that are chosen
    this.players = [];
  }

  anyDevice(kind, number) {
    return `${kind}${number}${this.chance.anyOf(['', 'b'])}`;
  }
  moduleOf(device) {
    return this.server.control('list', 'short', 'modules').split('\n').find((line) => line.includes(`_name=${device} `))?.split('\t')[0];
  }

  async choose(number) {
    const [microphone, speaker] = ['microphone', 'speaker'].map((kind) => this.anyDevice(kind, number));
    if (await this.hosts[number].run('selectAudio', microphone, speaker) === 1)
      this.speakers[number] = speaker;
  }
  unplug(number) {
    const module = this.moduleOf(this.anyDevice(this.chance.anyOf(['microphone', 'speaker']), number));
    if (module)
      this.server.control('unload-module', module);
  }
  mute(number) {
    return this.hosts[number].run('mute', this.chance.int(2) === 0);
  }
  standStill() {
    return this.server.standStill(this.chance.anyOf([100, 700, 4000]));
  }
  async restart() {
    const isOver = once(this.server.process, 'exit');
    this.server.end();
    await isOver;
    await pause(this.chance.anyOf(PAUSES));
    await this.server.start(...this.devices);
  }

  /** All is there again, and both sing. */
  async mend() {
    for (const module of this.devices)
      if (!this.moduleOf(/_name=(\S+)/.exec(module)[1]))
        this.server.control('load-module', ...module.split(' '));
    this.end();
    this.players = [440, 700].map((pitch, number) => this.server.play(`room${number}`, song(30, pitch)));
    await Promise.all(this.hosts.map((host) => host.run('mute', false)));
  }
  async doBothHear() {
    const heard = await Promise.all(this.speakers.map((speaker) => this.server.record(speaker, 500)));
    return heard.every((samples) => power(samples) > QUIET ** 2);
  }
  end() {
    this.players.forEach((player) => player.kill());
  }
}

/** At random. Then both have to hear each other again. */
async function changeDevices(life, ledger, minutes) {
  const [began, waits] = [Date.now(), []];
  while (Date.now() - began < 60000 * minutes) {
    const acts = [];
    await call(life.hosts, async () => {
      for (let count = life.chance.int(8); count >= 0; count--) {
        const [act, number] = [life.chance.anyOf(['choose', 'choose', 'unplug', 'mute', 'standStill', 'restart']), life.chance.int(2)];
        acts.push(`${act} ${number}`);
        await life[act](number);
        await pause(life.chance.anyOf(PAUSES));
      }
      await life.mend();
      const mended = Date.now();
      let wait = 0;
      while (wait < PATIENCE && !await life.doBothHear())
        wait = Date.now() - mended;
      waits.push(wait);
    });
    life.end();
    if (waits.at(-1) >= PATIENCE)
      ledger.fault(`no sound comes back after ${acts.join(', ')}`);
  }
  ledger.say(`${waits.length} calls whose devices changed; all was heard again after ${median(waits)} ms, at most ${Math.max(...waits)}`);
}

async function realSound({ service, ledger, minutes, seed }) {
  const server = new SoundServer();
  const devices = [0, 1].flatMap((number) => [
    `module-null-sink sink_name=room${number} norewinds=1`,
    ...['', 'b'].flatMap((second) => [
      `module-null-sink sink_name=speaker${number}${second} norewinds=1`,
      `module-remap-source source_name=microphone${number}${second} master=room${number}.monitor`,
    ]),
  ]);
  await server.start(...devices);
  const hosts = [0, 1].map((number) => service.join(1001 + number, 0, { ...server.environment, KOVOIP: PACKAGE }));
  await Promise.all(hosts.map((host, number) => host.run('selectAudio', `microphone${number}`, `speaker${number}`)));
  for (const delay of ROOMS)
    await call(hosts, () => hearEcho(server, delay, ledger));
  await call(hosts, () => hearHoles(server, ledger));
  ledger.say(`seed ${seed}`);
  await changeDevices(new DeviceLife(hosts, server, devices, makeChance(seed)), ledger, minutes);
  server.end();
}

module.exports = { realSound };
