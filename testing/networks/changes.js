'use strict';

// What happens to the networks of people who talk.

const { setTimeout: pause } = require('node:timers/promises');

const [MOBILE, WIFI, NONE] = [1, 2, 3];
const MTU = 1400;
const RELAYS = '198.18.200.0/22';
const ALSO_TCP = { options: { transport_protocol_policy: 3 } };

const tell = ({ host }, medium) => host.run('updateNetworkMedium', medium, MTU);

/** Ben has no address for so long, and finds the same network again. */
const outage = (seconds, isTold) => ({
  name: `outage-${seconds}${isTold ? '-told' : ''}`, text: `${seconds} s without a network`, away: seconds,
  async change({ net, ben }) {
    await net.leave(ben.user);
    if (isTold)
      await tell(ben, NONE);
    await pause(1000 * seconds);
    await net.move(ben.user, 'wifi');
    if (isTold)
      await tell(ben, WIFI);
  },
});

/** Ben's address stays, but nothing gets through. */
const tunnel = (seconds, more = {}) => ({
  name: `${more.rules ? 'tcp-' : ''}tunnel-${seconds}`, text: `${seconds} s in a tunnel${more.rules ? ', over TCP' : ''}`, away: seconds,
  async change({ net, ben }) {
    await net.block('tunnel', `iifname ${net.devicesOf(ben.user)} drop`, `oifname ${net.devicesOf(ben.user)} drop`);
    await pause(1000 * seconds);
    await net.allow('tunnel');
  },
  ...more,
});

/** Most networks that give IPv6 addresses lead somewhere; this one doesn't. */
const brokenIpv6 = { name: 'tunnel-75-ipv6', text: 'the same, where IPv6 leads nowhere', rules: ['meta nfproto ipv6 drop'], begin: ({ net, ben }) => net.move(ben.user, 'wifi', [4, 6]) };

const NO_UDP = ['meta l4proto udp drop'];
const NO_DIRECT_PATH = [`ip saddr != ${RELAYS} ip daddr != ${RELAYS} drop`];

/**
 * `change` ends at the moment from which there is a way. From then on all hear and see each other after `limit` seconds
 * at most, 5 unless told otherwise: more is what the service's time-outs take. `rules` hold from the beginning.
 */
const CHANGES = [
  { name: 'wifi-to-wifi', text: 'from one Wi-Fi to another', change: ({ net, ben }) => net.move(ben.user, 'office') },
  {
    name: 'wifi-to-wifi-told', text: 'the same, and the application tells the engine',
    async change({ net, ben }) {
      await tell(ben, WIFI);
      await pause(2000);
      await net.move(ben.user, 'office');
      await tell(ben, WIFI);
    },
  },
  {
    name: 'told-early', text: 'the engine is told of a network before that has an address', away: 2,
    async change({ net, ben }) {
      await net.leave(ben.user);
      await tell(ben, MOBILE);
      await pause(2000);
      await net.move(ben.user, 'mobile');
    },
  },
  { name: 'both-move', text: 'two move at once', change: ({ net, ann, ben }) => Promise.all([ann, ben].map(({ user }) => net.move(user, 'mobile'))) },
  {
    name: 'vpn', text: 'a VPN takes all packets, and only its own address gets through',
    async change({ net, ben }) {
      await net.block('vpn', `iifname ${net.devicesOf(ben.user)} ip saddr != ${net.addressOf(ben.user, 'office')} drop`);
      await net.divert(ben.user, 'office');
    },
  },
  { name: 'ipv6', text: 'into a network that has only IPv6', change: ({ net, ben }) => net.move(ben.user, 'mobile', [6]) },
  {
    name: 'ipv6-and-back', text: 'and from there into one that has only IPv4',
    async change({ net, ben }) {
      await net.move(ben.user, 'mobile', [6]);
      await pause(6000);
      await net.move(ben.user, 'wifi');
    },
  },
  outage(5), outage(30), outage(30, true), outage(75), outage(300),
  tunnel(5), tunnel(30), tunnel(75), tunnel(75, brokenIpv6), tunnel(300),

  { name: 'udp-blocked', text: 'UDP is blocked from now on', settings: ALSO_TCP, change: ({ net }) => net.block('udp', ...NO_UDP) },
  {
    name: 'udp-blocked-one-way', text: "the same, but Ben's packets alone", settings: ALSO_TCP, limit: 18,
    change: ({ net, ben }) => net.block('udp', `iifname ${net.devicesOf(ben.user)} meta l4proto udp drop`),
  },
  { name: 'tcp-wifi-to-wifi', text: 'to another Wi-Fi where UDP is blocked, too', settings: ALSO_TCP, rules: NO_UDP, change: ({ net, ben }) => net.move(ben.user, 'office') },
  tunnel(30, { settings: ALSO_TCP, rules: NO_UDP }), tunnel(75, { settings: ALSO_TCP, rules: NO_UDP }),
  {
    name: 'tcp-refused', text: 'relays refuse TCP for 5 s', settings: ALSO_TCP, rules: NO_UDP, away: 5,
    async change({ net }) {
      await net.block('tcp', 'meta l4proto tcp reject with tcp reset');
      await pause(5000);
      await net.allow('tcp');
    },
  },
  {
    name: 'one-way', text: "Ben's packets get lost on the direct path", limit: 6,
    change: ({ net, ben }) => net.block('direct', `iifname ${net.devicesOf(ben.user)} ip daddr != ${RELAYS} drop`),
  },
  {
    name: 'translation', text: "the router's address translation begins anew", rules: NO_DIRECT_PATH,
    begin: ({ net, ben }) => net.move(ben.user, 'home'),
    change: ({ net }) => net.restartTranslation(),
  },
  {
    name: 'relay-dies', text: 'the relay in use dies', relays: 2, rules: NO_DIRECT_PATH, limit: 25,
    async change({ service }) {
      const counts = await Promise.all(service.relays.map((relay) => relay.counts()));
      const packets = counts.map((clients) => Object.values(clients).reduce((sum, { packetsIn }) => sum + packetsIn, 0));
      await service.relays[packets.indexOf(Math.max(...packets))].tell('mood silent');
    },
  },
];

module.exports = { CHANGES };
