'use strict';

// A video call over a bad network, and what becomes of the caller's pictures and voice on their way to the callee.

const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { setTimeout: pause } = require('node:timers/promises');
const { Relay } = require('../relay/relay.js');
const { Service } = require('../service/service.js');
const { USERS } = require('../service/stanza.js');
const { say } = require('../service/sound.js');
const { timedSound, listen } = require('./timed_sound.js');

const [RINGS, ACTIVE, OVER] = [3, 6, 0];
const [CALLER, CALLEE] = [1001, 1002];
const INTERVAL = 500;  // ms
const HEADERS = 28;  // bytes of IP and UDP that go with each datagram
const LONGEST_DELAY = 10000;  // more than that was misread
/** No network is without any delay, and engines measure it. */
const USUAL = { delay: 20 };
/** The line that the video's rate control writes each second. */
const STATUS = /Video encode: rc_0 tgt br: (\d+)k.*snd bwe: (\d+)k.*rcv bwe: (\d+)k/;

class MeasuredCall {
  constructor(network, number) {
    this.network = network;
    this.number = number;
    this.folder = fs.mkdtempSync(path.join(os.tmpdir(), 'network-'));
    this.targets = [];
    this.samples = [];
    this.views = [];
  }

  /** Seconds since both are in the call. */
  since(time) {
    return (time - this.began) / 1000;
  }

  async run() {
    const sound = timedSound(this.network.seconds);  // now: that takes all of a core, and devices would come late
    try {
      await this.connect();
      await Promise.all([
        this.changeNetwork(),
        this.measure(),
        say(this.sides[0].folder, sound),
      ]);
      await this.hangUp();
      return this.result();
    } finally {
      fs.rmSync(this.folder, { recursive: true });
    }
  }

  async connect() {
    const { stages: [stage], otherCameraIsOff } = this.network;
    // The direct path between two engines on one computer is always good.
    this.service = new Service(await Relay.start(`seed=${this.number}`), { settings: { options: { disable_p2p: 1 } } });
    await this.setNetwork(stage);
    this.opened = Date.now();
    this.sides = [CALLER, CALLEE].map((user) => {
      const folder = path.join(this.folder, `${user}`);
      fs.mkdirSync(folder);
      const environment = { SOUND: folder, BEGAN: `${this.opened}`, LEAVES: 1, LOG: STATUS.source };
      return { folder, host: this.service.join(user, 0, environment) };
    });
    const [caller, callee] = this.sides.map(({ host }) => host);
    caller.on('log', (line) => this.noteTarget(line));
    this.began = Date.now();
    await caller.startCall('C1', [callee], true);
    await callee.untilState(RINGS);
    await callee.run('acceptCall', true, true);
    await Promise.all([caller, callee].map((host) => host.untilState(ACTIVE)));
    this.began = Date.now();
    await callee.watch([`${CALLER}@${USERS}`]);
    if (otherCameraIsOff)
      await callee.run('videoTurnCameraOff');
  }

  async setNetwork([, conditions, wayBack = conditions]) {
    for (const [user, way] of [[CALLEE, conditions], [CALLER, wayBack]])
      await this.service.relay.setNetwork('out', { ...USUAL, ...way }, `${user}:0`);
  }

  async changeNetwork() {
    for (const stage of this.network.stages.slice(1)) {
      await pause(this.began + 1000 * stage[0] - Date.now());
      await this.setNetwork(stage);
    }
  }

  noteTarget(line) {
    const [, target, estimate, peerEstimate] = line.match(STATUS).map((number) => 1000 * Number(number));
    this.targets.push({ at: this.since(Date.now()), target, estimate, peerEstimate });
  }

  async measure() {
    const { service: { relay }, sides: [, { host: callee }] } = this;
    let last = null;
    while (this.since(Date.now()) < this.network.seconds) {
      const at = Date.now();
      const counts = await relay.counts();
      const { bytesIn, packetsIn } = counts[`${CALLER}:0`];
      const { queueOutMs, lostOut, packetsOut } = counts[`${CALLEE}:0`];
      const next = { at, bytes: bytesIn + HEADERS * packetsIn, lost: lostOut, packets: packetsOut };
      if (last) {
        this.samples.push({
          at: this.since(at),
          sent: 8000 * (next.bytes - last.bytes) / (at - last.at),
          queue: queueOutMs,
          lost: (next.lost - last.lost) / Math.max(next.packets - last.packets, 1),
        });
      }
      last = next;
      const { views } = await callee.film();
      this.views.push(...views.map((view) => ({ ...view, at: this.since(view.at) })));
      await pause(INTERVAL - (Date.now() - at));
    }
  }

  async hangUp() {
    const [{ host: caller }] = this.sides;
    await caller.run('end', true);
    await Promise.all(this.sides.map(({ host }) => host.untilState(OVER)));
    await this.service.close();
  }

  result() {
    const [{ folder: caller }, { folder: callee }] = this.sides;
    const { delays, gaps } = listen(path.join(caller, 'said.wav'), path.join(callee, 'heard.wav'));
    const inCall = (points) => points.map((point) => ({ ...point, at: this.since(this.opened + point.at) }));
    return {
      seconds: this.network.seconds,
      load: os.loadavg()[0],
      targets: this.targets,
      samples: this.samples,
      views: this.views.filter(({ delay }) => delay >= 0 && delay < LONGEST_DELAY),
      delays: inCall(delays),
      gaps: inCall(gaps),
    };
  }
}

module.exports = { MeasuredCall };
