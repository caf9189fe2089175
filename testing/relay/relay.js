'use strict';

// Starts the test relay, and tells it how the network is.

const { spawn } = require('node:child_process');
const path = require('node:path');
const readline = require('node:readline');

const PROGRAM = path.join(__dirname, '../../build/plain/testing/relay/test_relay');

/** What the relay has to know of a client. Keys are buffers. */
function relayToken({ call, device, pid = 0, key, tagKey, tagSize = 0, reportKey }) {
  const [keyText, tagKeyText, reportKeyText] = [key, tagKey, reportKey].map((each) => each?.toString('hex') ?? '-');
  return [call, device, pid, keyText, tagKeyText, tagSize, reportKeyText].join(' ');
}

class Relay {
  /** `options`: "ipv6" or "everywhere"; how TCP connections look ("plain", "scrambled", "tls"); "seed=N". */
  static start(...options) {
    return Relay.startIn([], [[127, 0, 0, 1]], options);
  }

  /** `command` runs it in another place, where it has these addresses: lists of bytes. */
  static async startIn(command, addresses, options) {
    const relay = new Relay([...command, process.env.TEST_RELAY ?? PROGRAM, ...options]);
    return Object.assign(relay, { addresses }, await relay.nextLine());  // its ports: udp and tcp
  }

  constructor([program, ...words]) {
    this.process = spawn(program, words, { stdio: ['pipe', 'pipe', 'inherit'] });
    this.lines = readline.createInterface({ input: this.process.stdout })[Symbol.asyncIterator]();
  }

  async nextLine() {
    const { value, done } = await this.lines.next();
    if (done) throw new Error('the relay has ended');
    return JSON.parse(value);
  }

  /** One of the commands that main.cc lists. */
  async tell(command) {
    this.process.stdin.write(`${command}\n`);
    const answer = await this.nextLine();
    if (answer.error) throw new Error(`${command}: ${answer.error}`);
    return answer;
  }

  /** `direction` is "in", "out" or "wires"; `conditions` are those of one device, or the usual ones. */
  setNetwork(direction, conditions, device = '') {
    const words = Object.entries(conditions).map(([name, value]) => `${name}=${value}`);
    return this.tell([direction, device, ...words].join(' '));
  }

  counts() {
    return this.tell('counts');
  }

  stop() {
    this.process.stdin.end();
  }
}

module.exports = {
  Relay,
  relayToken
};
