'use strict';

// A small internet of network namespaces, of its own for each call. Needs root.
//
//     a person   wifi, office, mobile, home ─── router ─── relays
//
// Each person has a namespace with four ways to the router, of which one is in use. Behind `home` is a router with
// network address translation. All ways have IPv4 and IPv6, `home` only IPv4.

const { execFileSync } = require('node:child_process');

const WAYS = ['wifi', 'office', 'mobile', 'home'];
const ROUTER = 'router';

let count = 0;

class Internet {
  /** Why this computer allows none, or null. */
  static findObstacle() {
    try {
      new Internet([], 1).close();
      return null;
    } catch (error) {
      return `${error.stderr ?? error.message}`.trim();
    }
  }

  /** `users` are numbers. Everybody begins in his wifi. */
  constructor(users, relayCount) {
    this.name = `ko${process.pid}-${count++}`;
    this.places = [];
    this.rules = new Map();
    this.onExit = () => this.close();
    process.on('exit', this.onExit);
    this.add(ROUTER);
    this.run(ROUTER, ['sh', '-c', 'echo 1 > /proc/sys/net/ipv4/ip_forward; echo 1 > /proc/sys/net/ipv6/conf/all/forwarding']);
    this.relays = Array.from({ length: relayCount }, (_, i) => {
      const place = `relay${i}`;
      this.add(place);
      this.connect(place, 'eth', 200 + i);
      this.go(place, 'eth', 200 + i);
      return { command: this.commandFor(place), addresses: [[198, 18, 200 + i, 2], [0x20, 1, 0x0D, 0xB8, 0, 0, 0, 200 + i, 0, 0, 0, 0, 0, 0, 0, 2]] };
    });
    this.numbers = new Map(users.map((user, i) => [user, 10 * i]));
    for (const user of users) {
      this.add(user);
      WAYS.forEach((way, i) => this.connect(user, way, this.numbers.get(user) + i));
      this.move(user, 'wifi');
    }
    this.filter('nat', `chain p { type nat hook postrouting priority 100; ip saddr 192.168.0.0/16 masquerade random; }`);
  }

  close() {
    process.off('exit', this.onExit);
    for (const place of this.places.splice(0))
      execFileSync('ip', ['netns', 'del', `${this.name}-${place}`], { stdio: 'ignore' });
  }

  // ---- people ----

  /** From now on the user's packets take this way. `families`: 4 and 6, or one of them. */
  move(user, way, families = [4]) {
    this.leave(user);
    this.go(user, way, this.numbers.get(user) + WAYS.indexOf(way), families);
  }
  /** The user has no address any more. */
  leave(user) {
    this.ip(user, WAYS.map((way) => `addr flush dev ${way}\nlink set ${way} down`));
  }
  /** The old address stays, but all packets take another way, as when a VPN comes up. */
  divert(user, way) {
    this.go(user, way, this.numbers.get(user) + WAYS.indexOf(way));
  }
  addressOf(user, way) {
    return `${networkOf(way, this.numbers.get(user) + WAYS.indexOf(way))}.2`;
  }
  /** For rules: the router's devices of that user. */
  devicesOf(user) {
    return `{ ${WAYS.map((_, i) => `w${this.numbers.get(user) + i}`).join()} }`;
  }

  // ---- the router ----

  /** What it doesn't let pass, in nftables' words, until `allow`. */
  block(name, ...rules) {
    this.filter(name, `chain f { type filter hook forward priority 0; ${rules.map((rule) => `${rule};`).join(' ')} }`);
  }
  allow(name) {
    this.run(ROUTER, ['nft', 'delete', 'table', 'inet', `ko_${name}`]);
  }
  /** Address translation begins anew, with other ports. */
  restartTranslation() {
    this.run(ROUTER, ['conntrack', '-F']);
  }

  // ---- how it is made ----

  commandFor(place) {
    return ['ip', 'netns', 'exec', `${this.name}-${place}`];
  }
  run(place, command, input) {
    const [program, ...words] = [...this.commandFor(place), ...command];
    execFileSync(program, words, { input, stdio: ['pipe', 'ignore', 'pipe'] });
  }
  ip(place, lines) {
    execFileSync('ip', ['-n', `${this.name}-${place}`, '-batch', '-'], { input: lines.flat().join('\n'), stdio: ['pipe', 'ignore', 'pipe'] });
  }
  filter(name, chain) {
    const table = `table inet ko_${name}`;
    this.run(ROUTER, ['nft', '-f', '-'], `${table}\ndelete ${table}\n${table} { ${chain}\n}`);
  }

  add(place) {
    execFileSync('ip', ['netns', 'add', `${this.name}-${place}`], { stdio: ['ignore', 'ignore', 'pipe'] });
    this.places.push(place);
    this.ip(place, ['link set lo up']);
  }
  /** A cable from there to the router. */
  connect(place, device, number) {
    this.ip(ROUTER, [
      `link add w${number} type veth peer name ${device} netns ${this.name}-${place}`,
      `addr add ${networkOf(device, number)}.1/24 dev w${number}`,
      `addr add 2001:db8:0:${number.toString(16)}::1/64 dev w${number} nodad`,
      `link set w${number} up`,
    ]);
  }
  go(place, device, number, families = [4, 6]) {
    const network = networkOf(device, number);
    const six = `2001:db8:0:${number.toString(16)}::`;
    this.ip(place, [
      `link set ${device} up`,
      ...(families.includes(4) ? [`addr replace ${network}.2/24 dev ${device}`, `route replace default via ${network}.1`] : []),
      ...(families.includes(6) ? [`addr replace ${six}2/64 dev ${device} nodad`, `route replace default via ${six}1`] : []),
    ]);
  }
}

const networkOf = (device, number) => `${device === 'home' ? '192.168' : '198.18'}.${number}`;

module.exports = { Internet };
