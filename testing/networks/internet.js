'use strict';

// A small internet of network namespaces, of its own for each call. Needs root.
//
//     a person   wifi, office, mobile, home ─── router ─── relays
//
// Each person has a namespace with four ways to the router, of which one is in use. Behind `home` is a router with
// network address translation. All ways have IPv4 and IPv6, `home` only IPv4.

const { execFile, spawn } = require('node:child_process');
const { promisify } = require('node:util');

const WAYS = ['wifi', 'office', 'mobile', 'home'];
const ROUTER = 'router';

let count = 0;

/** What changes it takes its time on a busy computer. So it returns a promise, and other calls are watched meanwhile. */
class Internet {
  /** Why this computer allows none, or null. */
  static async findObstacle() {
    const internet = new Internet([], 1);
    try {
      await internet.build();
      return null;
    } catch (error) {
      return `${error.stderr || error.message}`.trim();
    } finally {
      internet.close();
    }
  }

  /** `users` are numbers. Nothing is there before `build`. */
  constructor(users, relayCount) {
    this.name = `ko${process.pid}-${count++}`;
    this.numbers = new Map(users.map((user, i) => [user, 10 * i]));
    this.relays = Array.from({ length: relayCount }, (_, i) => ({
      place: `relay${i}`,
      number: 200 + i,
      command: this.commandFor(`relay${i}`),
      addresses: [[198, 18, 200 + i, 2], [0x20, 1, 0x0D, 0xB8, 0, 0, 0, 200 + i, 0, 0, 0, 0, 0, 0, 0, 2]],
    }));
    this.places = [ROUTER, ...this.relays.map(({ place }) => place), ...users];
    this.onExit = () => this.close();
  }

  /** Everybody begins in his wifi. */
  async build() {
    process.on('exit', this.onExit);
    const users = [...this.numbers.keys()];
    await start('ip', ['-batch', '-'], this.places.map((place) => `netns add ${this.name}-${place}`));
    await this.run(ROUTER, ['sh', '-c', 'echo 1 > /proc/sys/net/ipv4/ip_forward; echo 1 > /proc/sys/net/ipv6/conf/all/forwarding']);
    await this.ip(ROUTER, [
      ...this.relays.flatMap(({ place, number }) => this.cable(place, 'eth', number)),
      ...users.flatMap((user) => WAYS.flatMap((way) => this.cable(user, way, this.numberOf(user, way)))),
    ]);
    await Promise.all([
      ...this.places.map((place) => this.ip(place, ['link set lo up'])),
      ...this.relays.map(({ place, number }) => this.go(place, 'eth', number)),
      ...users.map((user) => this.move(user, 'wifi')),
      this.filter('nat', 'chain p { type nat hook postrouting priority 100; ip saddr 192.168.0.0/16 masquerade random; }'),
    ]);
  }

  /** Nobody waits for that, and it goes on when this process has ended. */
  close() {
    process.off('exit', this.onExit);
    const names = this.places.splice(0).map((place) => `${this.name}-${place}`);
    spawn('sh', ['-c', 'for name; do ip netns del "$name"; done', 'sh', ...names], { detached: true, stdio: 'ignore' }).unref();
  }

  // ---- people ----

  /** From now on the user's packets take this way. `families`: 4 and 6, or one of them. */
  move(user, way, families = [4]) {
    return this.ip(user, [...LEAVE, ...enter(way, this.numberOf(user, way), families)]);
  }
  /** The user has no address any more. */
  leave(user) {
    return this.ip(user, LEAVE);
  }
  /** The old address stays, but all packets take another way, as when a VPN comes up. */
  divert(user, way) {
    return this.go(user, way, this.numberOf(user, way));
  }
  numberOf(user, way) {
    return this.numbers.get(user) + WAYS.indexOf(way);
  }
  addressOf(user, way) {
    return `${networkOf(way, this.numberOf(user, way))}.2`;
  }
  /** For rules: the router's devices of that user. */
  devicesOf(user) {
    return `{ ${WAYS.map((way) => `w${this.numberOf(user, way)}`).join()} }`;
  }

  // ---- the router ----

  /** What it doesn't let pass, in nftables' words, until `allow`. */
  block(name, ...rules) {
    return this.filter(name, `chain f { type filter hook forward priority 0; ${rules.map((rule) => `${rule};`).join(' ')} }`);
  }
  allow(name) {
    return this.run(ROUTER, ['nft', 'delete', 'table', 'inet', `ko_${name}`]);
  }
  /** Address translation begins anew, with other ports. */
  restartTranslation() {
    return this.run(ROUTER, ['conntrack', '-F']);
  }

  // ---- how it is made ----

  commandFor(place) {
    return ['ip', 'netns', 'exec', `${this.name}-${place}`];
  }
  run(place, command, lines) {
    const [program, ...words] = [...this.commandFor(place), ...command];
    return start(program, words, lines);
  }
  ip(place, lines) {
    return start('ip', ['-n', `${this.name}-${place}`, '-batch', '-'], lines);
  }
  filter(name, chain) {
    const table = `table inet ko_${name}`;
    return this.run(ROUTER, ['nft', '-f', '-'], [table, `delete ${table}`, `${table} { ${chain}`, '}']);
  }
  go(place, device, number) {
    return this.ip(place, enter(device, number, [4, 6]));
  }
  /** From there to the router. */
  cable(place, device, number) {
    return [
      `link add w${number} type veth peer name ${device} netns ${this.name}-${place}`,
      `addr add ${networkOf(device, number)}.1/24 dev w${number}`,
      `addr add ${sixOf(number)}1/64 dev w${number} nodad`,
      `link set w${number} up`,
    ];
  }
}

const LEAVE = WAYS.flatMap((way) => [`addr flush dev ${way}`, `link set ${way} down`]);

const enter = (device, number, families) => [
  `link set ${device} up`,
  ...(families.includes(4) ? [`addr replace ${networkOf(device, number)}.2/24 dev ${device}`, `route replace default via ${networkOf(device, number)}.1`] : []),
  ...(families.includes(6) ? [`addr replace ${sixOf(number)}2/64 dev ${device} nodad`, `route replace default via ${sixOf(number)}1`] : []),
];

const networkOf = (device, number) => `${device === 'home' ? '192.168' : '198.18'}.${number}`;
const sixOf = (number) => `2001:db8:0:${number.toString(16)}::`;

/** Runs a program that reads these lines. */
function start(program, words, lines = []) {
  const running = promisify(execFile)(program, words);
  running.child.stdin.on('error', () => {});  // it ended before it read them, and tells why
  running.child.stdin.end(lines.map((line) => `${line}\n`).join(''));
  return running;
}

module.exports = { Internet };
