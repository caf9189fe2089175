'use strict';

// An engine in a process of its own, driven from here. That process runs the add-on as an application does.

const { fork } = require('node:child_process');
const { EventEmitter, once } = require('node:events');
const path = require('node:path');
const v8 = require('node:v8');
const vm = require('node:vm');
const { Film } = require('./pictures.js');

const STATE_CHANGED = 16;
const FREE = 0;
const LONGEST_SILENCE = 10000;
const MOST_EVENTS = 20;
const ADD_ON = process.env.KOVOIP ?? path.join(__dirname, '../../build/plain/kovoip/simulated/kovoip.node');
const HEAP = path.join(ADD_ON, '../../test/heap.node');

/**
 * Emits 'event' (id, payload, info, name) and 'stanza' (callId, target, stanza) as the add-on tells them. With LOG in its
 * environment, a regular expression, it also emits 'log' (line) for the lines of the engine's log that match.
 */
class Host extends EventEmitter {
  /**
   * `device` is the raw JID of the engine's own device, `environment` what its process has besides, and `command` runs
   * it in another place.
   */
  constructor(device, environment = {}, command = []) {
    super();
    this.device = device;
    this.events = [];
    this.states = [];  // of the call
    this.requests = [];  // the functions that settle them
    const [execPath, ...words] = [...command, process.execPath];
    this.process = fork(__filename, [device], {
      execPath,
      execArgv: [...words, ...process.execArgv],
      env: { ...process.env, ...environment },
      serialization: 'advanced',
      stdio: ['ignore', process.env.TRACE ? 'inherit' : 'ignore', 'inherit', 'ipc'],  // the add-on traces on standard output
    });
    this.process.on('message', ([name, ...details]) => this.emit(name, ...details));
    this.process.on('exit', (code, signal) => this.handleExit(code, signal));
    this.on('event', (id, payload, info, name) => {
      this.events.push({ id, payload, name });
      if (id === STATE_CHANGED)
        this.states.push(payload.call_state);
    });
    this.on('result', (request, result) => this.requests[request].resolve(result));
  }

  /** Calls a function of the add-on that reports a result, and waits for that. */
  run(name, ...args) {
    return this.request('run', name, args);
  }

  /** Calls one that returns at once. */
  call(name, ...args) {
    return this.request('call', name, args);
  }

  /** From now on counts the pictures of these users. */
  watch(users) {
    return this.request('watch', null, users);
  }

  /** How many there were of each user since the last time, and the size of the last one. */
  seen() {
    return this.request('seen', null, []);
  }

  /** Like `watch`, for as long as one likes: keeps figures only. */
  observe(users) {
    return this.request('observe', null, users);
  }

  /** These figures of each user since the last time, as a film has them. */
  observed() {
    return this.request('observed', null, []);
  }

  /** How many bytes its process has on the heap, and how many script has. */
  async memory() {
    await this.request('memory', null, []);  // by its answer, all that was told before has left that heap
    return this.request('memory', null, []);
  }

  /** Ends the film of what was seen since it was watched, or since the last film, and tells of it. */
  film(folder, name) {
    return this.request('film', null, [folder, name]);
  }

  /** Calls the users of these hosts, each through all the devices that are among them. */
  startCall(callId, callees, withVideo = false) {
    const devices = new Map();
    for (const { device } of callees) {
      const user = device.replace(/\..*@/, '@');
      devices.set(user, [...devices.get(user) ?? [], device]);
    }
    return this.call('startCall', [...devices.keys()], [...devices.values()], callId, withVideo, new Uint8Array(0));
  }

  /** Waits until that is so, which events change. */
  async until(isSo, what = isSo) {
    while (!isSo()) {
      const signal = AbortSignal.timeout(LONGEST_SILENCE);
      try {
        await once(this, 'event', { signal });
      } catch (error) {
        if (!signal.aborted)
          throw error;
        const events = this.events.slice(-MOST_EVENTS).map(({ name }) => name);
        throw new Error(`the engine of ${this.device} waited in vain for ${what}; the last events were [${events}]`);
      }
    }
  }
  untilState(state) {
    return this.until(() => this.states.at(-1) === state, `state ${state}`);
  }
  /** Until it is in no call. */
  untilFree() {
    return this.until(() => (this.states.at(-1) ?? FREE) === FREE, 'the end of the call');
  }
  untilEvent(id) {
    return this.until(() => this.events.some((event) => event.id === id), `event ${id}`);
  }

  /** Ends the process, by force when it hangs: that is an error. */
  async close() {
    if (!this.process.connected)
      return;
    this.process.disconnect();
    const timer = setTimeout(() => this.process.kill('SIGKILL'), LONGEST_SILENCE);
    await once(this.process, 'exit');
    clearTimeout(timer);
  }

  request(kind, name, args) {
    return new Promise((resolve, reject) => {
      this.process.send([kind, this.requests.length, name, args], (error) => error && reject(error));
      this.requests.push({ resolve, reject });
    });
  }

  handleExit(code, signal) {
    const error = new Error(`the engine of ${this.device} is gone: ${signal ?? `exit code ${code}`}`);
    for (const { reject } of this.requests)
      reject(error);
    if (code !== 0)
      this.emit('error', error);
  }
}

function collectGarbage() {
  v8.setFlagsFromString('--expose-gc');
  vm.runInNewContext('gc')();
}

/** In the other process. The engine writes into buffers what it sees. */
class Eyes {
  constructor(kovoip) {
    this.kovoip = kovoip;
    this.users = new Map();
    setInterval(() => this.look(), 10).unref();
  }

  watch(...users) {
    this.register(users, () => (users.length === 1 ? new Film() : null));
  }

  observe(...users) {
    this.register(users, () => new Film(false));
  }

  observed() {
    return [...this.users].map(([user, { film }]) => ({ user, ...film.end() }));
  }

  memory() {
    collectGarbage();  // its buffers lie on the heap, too
    const { heapUsed, external } = process.memoryUsage();
    return { heap: require(HEAP).bytesInUse(), script: heapUsed + external };
  }

  register(users, makeFilm) {
    for (const user of users) {
      const header = new Int32Array(5);
      const data = new Uint8Array(1280 * 720 * 3 / 2);
      this.kovoip.registerVideoBuffer(user, data, new Uint8Array(header.buffer));
      this.users.set(user, { header, data, pictures: 0, film: makeFilm() });
    }
  }

  look() {
    for (const each of this.users.values()) {
      if (each.header[0] !== 1)
        continue;
      each.pictures++;
      [, , each.width, each.height] = each.header;
      each.film?.add(each.data, each.width, each.height);
      each.header[0] = 0;
    }
  }

  film(folder, name) {
    const [first] = this.users.values();
    return first.film.end(folder, name);
  }

  seen() {
    const result = [...this.users].map(([user, { pictures, width, height }]) => ({ user, pictures, width, height }));
    for (const each of this.users.values())
      each.pictures = 0;
    return result;
  }
}

/** In the other process. */
function runEngine(device) {
  const kovoip = require(ADD_ON);
  const tell = (...message) => process.send(message, () => {});  // at the end nobody listens
  kovoip.registerEventCallback((id, ...details) => tell('event', id, ...details, kovoip.eventToStr(id)));
  kovoip.registerSignalingXmppCallback((...stanza) => tell('stanza', ...stanza));
  if (process.env.LOG) {
    const wanted = new RegExp(process.env.LOG);
    kovoip.registerLoggingCallback((level, line) => wanted.test(line) && tell('log', line));
  }
  kovoip.init(device, undefined, true);
  const eyes = new Eyes(kovoip);
  process.on('message', ([kind, request, name, args]) => {
    const answer = (result) => tell('result', request, result);
    if (kind === 'run')
      kovoip[name](...args, answer);
    else if (kind === 'call')
      answer(kovoip[name](...args));
    else
      answer(eyes[kind](...args));
  });
  process.on('disconnect', () => kovoip.cleanup());
}

if (require.main === module)
  runEngine(process.argv[2]);

module.exports = { Host };
