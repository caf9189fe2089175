'use strict';

// Stands in for the messaging service: carries the stanzas of calls between engines, and adds what the service adds.
//
//     const service = await Service.start();
//     const caller = service.join(1001);
//     const callee = service.join(1002);
//     caller.startCall('C1', [callee]);
//     await callee.untilState(3);

const { randomBytes } = require('node:crypto');
const { EventEmitter } = require('node:events');
const { Relay, relayToken } = require('../relay/relay.js');
const { Group, learnAbilities } = require('./group.js');
const { Host } = require('./host.js');
const { makeSecret, reportKey, tagKey } = require('./server_reports.js');
const { toIncoming, children, child, element, replaceChildren, jidOf, deviceOf, userOf } = require('./stanza.js');

const HANDLERS = {
  offer: 'handleIncomingSignalingOffer',
  message: 'handleIncomingSignalingMsg',
  receipt: 'handleIncomingSignalingReceipt',
  ack: 'handleIncomingSignalingAck',
};

/** What becomes of a member of a group call that sends this. */
const NEW_STATES = { accept: 'connected', reject: 'rejected', terminate: 'terminated' };

/** Only the service speaks of these, but for the members that an offer names: no user may put them into a stanza. */
const OF_THE_SERVICE = ['relay', 'voip_settings', 'group_info'];

/** Bytes at the end of what clients and the server tell each other. */
const TAG_SIZE = 4;

/** Statuses of an engine that took a stanza, left out what no longer mattered, or had no video yet that could end. */
const FINE = [0, 70020, 670018];

/** Emits 'refusal' ({ way, tag, from, to, status }) when an engine doesn't take what it is given. */
class Service extends EventEmitter {
  /** With a relay of its own: `relay`, which can be told how the network is. */
  static async start(options) {
    return new Service(await Relay.start(), options);
  }

  /**
   * - settings: the parameters that the service sets for calls
   * - route: asked for each delivery ({ way, tag, from, to, stanza }) after how many milliseconds it arrives, as often
   *   as it does. [0] is a good network, [] drops, [0, 0] repeats, and a delay lets others overtake.
   * - hasKeys: the relays' server and the engines have keys, for reports of its own and for tags
   * - commandOf: gives the command that runs the engine of that user in another place
   */
  constructor(relays, { settings = {}, route = () => [0], hasKeys = false, commandOf = () => [] } = {}) {
    super();
    this.relays = [relays].flat();
    [this.relay] = this.relays;
    this.commandOf = commandOf;
    this.setParameters(settings);
    this.route = route;
    this.hasKeys = hasKeys;
    this.hosts = new Map();
    this.calls = new Map();
  }

  /** For later calls. Engines take numbers as texts. */
  setParameters(settings) {
    this.settings = JSON.stringify(settings, (_, value) => (typeof value === 'number' ? `${value}` : value));
  }

  /** Starts an engine for a device of that user; `environment` is for its process. */
  join(user, number = 0, environment = {}) {
    const device = `${user}:${number}`;
    const keys = this.hasKeys ? { SERVER_KEYS: 1 } : {};
    const host = new Host(jidOf(device), { ...keys, ...environment }, this.commandOf(user));
    this.hosts.set(device, host);
    host.on('stanza', (callId, target, stanza) => this.receive(device, callId, target, toIncoming(stanza)));
    host.process.on('exit', () => this.handleLoss(device));
    return host;
  }

  /** The application of a device is gone: the groups in which it talked go on without it. */
  handleLoss(device) {
    for (const call of this.calls.values())
      if (call.group?.talking.includes(device))
        this.changeMember(call, device, 'terminated');
  }

  /** Ends all engines, then the relays. */
  async close() {
    const hosts = [...this.hosts.values()];
    this.hosts.clear();  // they are told nothing more
    await Promise.all(hosts.map((host) => host.close()));
    this.relays.forEach((relay) => relay.stop());
  }

  receive(sender, callId, target, stanza) {
    if (!this.calls.has(callId))
      this.calls.set(callId, newCall(callId));
    const call = this.calls.get(callId);
    learnAbilities(call.abilities, sender, stanza);
    const members = stanza[0] === 'offer' ? child(stanza, 'group_info') : null;
    const own = replaceChildren(stanza, OF_THE_SERVICE, []);
    if (members)
      this.receiveGroupOffer(sender, call, target, own, members[2]);
    else if (stanza[0] === 'offer')
      this.receiveOffer(sender, call, target, own);
    else if (target.endsWith('@call'))
      this.receiveForGroup(sender, call, target, own);
    else
      this.receiveForDevices(sender, call, target, own);
  }

  // ---- offers ----

  receiveOffer(sender, call, target, offer) {
    const called = this.devicesIn(child(offer, 'destination') ?? element('to', { jid: target }));
    if (!call.group && call.called.some((device) => userOf(device) !== userOf(called[0])))
      this.turnIntoGroup(call, sender);
    if (call.group) {
      this.receiveGroupOffer(sender, call, target, offer, []);
      return;
    }
    call.called = [...new Set([...call.called, ...called])];
    for (const device of called)
      this.deliverOffer(sender, device, offer, this.equipment(call, device));
    this.acknowledge(sender, target, 'offer', this.equipment(call, sender));
  }

  /** The caller of one calls somebody else, and hasn't heard of an answer yet. */
  turnIntoGroup(call, caller) {
    const isThere = (device) => !call.left.has(device);
    const answered = call.answered.filter(isThere);
    call.group = new Group([caller, ...answered], call.abilities);
    if (answered.length === 0)
      call.group.invite(call.called.filter(isThere));
    else
      this.stopRinging(call, call.called.filter((device) => !answered.includes(device)), 'accepted_elsewhere');
  }

  /**
   * It names all members and, in a call that there is already, whom it calls. From then on the service knows better who
   * is there: its sender may not have heard yet that somebody came or left, or answered.
   */
  receiveGroupOffer(sender, call, target, offer, members) {
    const named = members.flatMap((member) => this.devicesIn(member));
    const own = members.flatMap((member) => children(member, 'device')).find(([, { jid }]) => deviceOf(jid) === sender);
    const entry = own ?? members.find((member) => this.devicesIn(member).includes(sender));
    if (entry)
      learnAbilities(call.abilities, sender, entry);
    const isNew = target.endsWith('@call');
    const destination = child(offer, 'destination') ?? element('to', { jid: target });
    const wanted = isNew ? named.filter((device) => device !== sender) : this.devicesIn(destination);
    const others = named.filter((device) => !wanted.includes(device) && device !== sender && !call.left.has(device));
    call.group ??= new Group([sender, ...others], call.abilities);
    const { group } = call;
    const called = wanted.filter((device) => !group.devicesOf(device).some((other) => group.talking.includes(other)));
    if (group.talking.length <= 2)
      group.media = child(offer, 'video') ? 'video' : 'audio';  // two change it among themselves
    if (called.length > 0)
      group.invite(called);

    const about = [group.toStanza(call.id), this.voipSettings()];
    for (const device of called)
      this.deliverOffer(sender, device, offer, about);
    this.acknowledge(sender, target, 'offer', about);
    if (!isNew)
      this.tellGroup(call);
  }

  /** Each device gets an offer of its own, with the key for that device. */
  deliverOffer(sender, device, offer, added) {
    const to = children(child(offer, 'destination') ?? element('destination'), 'to').find(([, { jid }]) => deviceOf(jid) === device);
    const keys = children(to ?? offer, 'enc');
    this.deliver('offer', jidOf(sender), device, replaceChildren(offer, ['destination', 'enc'], [...keys, ...added]));
  }

  /** An element names several devices of a user, or the user who has only one. */
  devicesIn(named) {
    const devices = [...children(named, 'to'), ...children(named, 'device')];
    if (devices.length > 0)
      return devices.map(([, { jid }]) => deviceOf(jid));
    const first = deviceOf(named[1].jid);
    const isOfUser = (device) => userOf(device) === userOf(first);
    return [this.hosts.has(first) ? first : [...this.hosts.keys()].find(isOfUser) ?? first];
  }

  // ---- other stanzas ----

  receiveForDevices(sender, call, target, stanza) {
    const [tag, attributes] = stanza;
    const settings = attributes.voip_settings ? [this.voipSettings()] : [];
    for (const device of this.devicesIn(child(stanza, 'destination') ?? element('to', { jid: target })))
      this.deliver('message', jidOf(sender), device, replaceChildren(stanza, ['destination'], settings));

    if (tag === 'terminate' && !attributes.reason?.endsWith('_elsewhere'))
      this.handleHangUp(call, sender);
    if (tag === 'reject')
      call.left.add(sender);
    if (call.group && ['accept', 'reject'].includes(tag))
      this.answerForGroup(call, sender, tag);  // he was called before it was one
    if (tag === 'accept') {
      call.answered = call.answered.length > 0 ? call.answered : [sender];
      const accept = element(tag, { 'call-id': call.id }, children(stanza, 'video'));
      this.acknowledge(sender, target, tag, [accept, ...this.equipment(call, sender)]);
    } else {
      this.acknowledge(sender, target, tag, settings.length > 0 ? [element(tag, attributes), ...settings] : []);
    }
  }

  /** The last two of a group tell each other, as in a call between two. */
  handleHangUp(call, device) {
    call.left.add(device);
    if (call.group?.talking.includes(device))
      this.changeMember(call, device, 'terminated');
  }

  receiveForGroup(sender, call, target, stanza) {
    const [tag] = stanza;
    const { group } = call;
    this.acknowledge(sender, target, tag, []);
    if (tag === 'peer_state') {
      // Whoever called that user has given up. Others only tell whom they can't hear.
      const callee = deviceOf(child(stanza, 'user')[1].jid);
      if (group.devicesOf(callee).some((device) => group.called.includes(device)))
        this.changeMember(call, sender, 'terminated', 'timeout', callee);
    } else if (NEW_STATES[tag]) {
      this.answerForGroup(call, sender, tag);
    } else if (tag !== 'preaccept' && group.talking.includes(sender)) {
      const addressed = children(child(stanza, 'destination') ?? element('destination'), 'to');
      for (const device of group.devicesIn('connected').filter((other) => other !== sender)) {
        // A new key is packed for each device by itself.
        const own = addressed.find(([, { jid }]) => deviceOf(jid) === device);
        const copy = own ? replaceChildren(stanza, ['destination', 'enc'], children(own, 'enc')) : stanza;
        this.deliver('message', jidOf(sender), device, copy);
      }
    }
  }

  answerForGroup(call, sender, tag) {
    const { group } = call;
    // An answer to an earlier invitation may have come late: the last one counts, and brings a key that he can take.
    if (group.called.includes(sender) || group.talking.includes(sender))
      this.changeMember(call, sender, NEW_STATES[tag], `${tag}ed_elsewhere`);
    else if (tag === 'accept')
      this.stopRinging(call, [sender], 'accepted_elsewhere');  // another device was faster, or the caller gave up
  }

  /** A member comes or goes, as `sender` tells. His other devices stop ringing, and all do when nobody talks any more. */
  changeMember(call, sender, state, reason, member = sender) {
    const { group } = call;
    const others = group.devicesOf(member).filter((device) => device !== sender);
    group.change(member, state);
    this.stopRinging(call, others, reason);
    if (group.talking.length === 0)
      this.stopRinging(call, group.called, 'timeout');
    this.tellGroup(call);
  }

  stopRinging(call, devices, reason) {
    const about = { 'call-id': call.id, reason, 'transaction-id': call.group.changes };
    for (const device of devices)
      this.deliver('message', groupJidOf(call), device, element('terminate', about));
  }

  /** One member makes the key with which all go on. Those who talk get the same relays, under one new number. */
  tellGroup(call) {
    const connected = call.group.devicesIn('connected');
    call.relayChanges++;
    for (const device of [...connected, ...call.group.called]) {
      const group = call.group.toStanza(call.id, { rekey: device === connected[0] ? 1 : 0 });
      const isTalking = connected.length > 1 && connected.includes(device);
      const equipment = isTalking ? this.equipment(call, device) : [];
      const update = element('group_update', { 'call-id': call.id }, [group, ...equipment]);
      this.deliver('message', groupJidOf(call), device, update);
    }
  }

  // ---- what the service adds ----

  voipSettings() {
    return ['voip_settings', { uncompressed: '1' }, [...Buffer.from(this.settings)]];
  }

  /** What a device needs for its media. Its token tells the relays who it is. */
  equipment(call, device) {
    const secret = this.hasKeys ? this.secretOf(call, device) : null;
    const token = relayToken({
      call: call.id, device, pid: call.group?.pidOf(device), key: call.key,
      ...(secret && { tagKey: tagKey(secret), tagSize: TAG_SIZE, reportKey: reportKey(secret) }),
    });
    const relays = this.relays.flatMap(({ addresses, udp, tcp }, id) => addresses.flatMap((address) => (
      [udp, tcp].map((port, protocol) => ['te2', { relay_id: id, token_id: 0, protocol }, [...address, port >> 8, port & 255]]))));
    const key = ['key', null, [...call.key]];
    const attributes = { 'call-id': call.id, 'transaction-id': call.relayChanges };  // 0 between two
    const serverKey = [];
    if (secret) {
      attributes.trov_mi_tag_len = TAG_SIZE;
      serverKey.push(['hbh_key', null, [...Buffer.from(secret.toString('base64'))]]);
    }
    const content = [['token', null, [...Buffer.from(token)]], key, ...serverKey, ...relays];
    return [['relay', attributes, content], this.voipSettings()];
  }

  /** Each device keeps its own for the whole call. */
  secretOf(call, device) {
    if (!call.secrets.has(device))
      call.secrets.set(device, makeSecret());
    return call.secrets.get(device);
  }

  acknowledge(sender, target, tag, content) {
    this.deliver('ack', target, sender, element(tag, null, content));
  }

  // ---- the way to an engine ----

  /** `from` is a JID, `to` a device. An acknowledgement has the tag of what it answers. */
  deliver(way, from, to, stanza) {
    const [tag] = stanza;
    const sent = Date.now();
    for (const delay of this.route({ way, tag, from, to, stanza })) {
      if (delay > 0)
        setTimeout(() => this.handOver(way, from, to, stanza, sent), delay);
      else
        this.handOver(way, from, to, stanza, sent);
    }
  }

  async handOver(way, from, to, stanza, sent) {
    const host = this.hosts.get(to);
    if (!host)
      return;
    const [tag, attributes, content] = stanza;
    const message = way === 'ack'
      ? { type: tag, error: 0, peer_jid: from, ack: ['ack', null, content] }
      : { peer_jid: from, epoch_msec: `${sent}`, elapsed_msec: `${Date.now() - sent}`, payload: stanza };
    // The caller is a contact, and the application was awake.
    const details = way === 'offer' ? [0, 0] : [];
    let status;
    try {
      status = await host.run(HANDLERS[way], message, ...details);
    } catch {
      return;  // its process has ended, which the host tells itself
    }
    if (!FINE.includes(status))
      this.emit('refusal', { way, tag, from, to, status });
    if (way === 'offer' || (way === 'message' && tag === 'accept'))
      this.deliver('receipt', jidOf(to), deviceOf(from), element(tag, attributes));
  }
}

const newCall = (id) => ({
  id, relayChanges: 0, group: null, key: randomBytes(16),
  called: [],  // devices, before there was a group
  answered: [],  // the one of them
  left: new Set(),  // devices that hung up by then
  secrets: new Map(),  // for the server's reports, by device
  abilities: new Map(),  // elements by device
});

const groupJidOf = (call) => `${call.id}@call`;

module.exports = { Service };
