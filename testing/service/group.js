'use strict';

const { USERS, child, element, userOf, jidOf } = require('./stanza.js');

const HAVE_LEFT = ['rejected', 'terminated'];

/**
 * What a device can do stands in its own entry of an offer, or in its offer to a single user, and in its preaccept. The
 * others hear it from the service. `abilities` has elements by device.
 */
function learnAbilities(abilities, device, element) {
  const [capability, video] = [child(element, 'capability'), child(element, 'video')];
  if (capability)
    abilities.set(device, [capability, ...(video ? [['video', { dec: video[1].dec }, null]] : [])]);
}

/** Who is in a group call, as the service knows it. */
class Group {
  /** Of the devices that talked before it became a group, or of the one that begins it. */
  constructor(devices, abilities) {
    const state = devices.length > 1 ? 'connected' : 'creating';
    this.media = 'audio';
    this.abilities = abilities;
    this.changes = 0;
    this.members = new Map(devices.map((device) => [userOf(device), { state, devices: [device] }]));
    this.pids = new Map();  // by device, for the whole call
  }

  /** The number by which the relays know a device. */
  pidOf(device) {
    if (!this.pids.has(device))
      this.pids.set(device, this.pids.size);
    return this.pids.get(device);
  }

  /** Of all members in one of these states. */
  devicesIn(...states) {
    return [...this.members.values()].filter(({ state }) => states.includes(state)).flatMap(({ devices }) => devices);
  }

  get talking() {
    return this.devicesIn('connected', 'creating');
  }
  get called() {
    return this.devicesIn('receipt');
  }

  /** Of the user who has this one. */
  devicesOf(device) {
    return this.members.get(userOf(device))?.devices ?? [];
  }

  /** Their users ring. */
  invite(devices) {
    for (const user of new Set(devices.map(userOf)))
      this.members.set(user, { state: 'receipt', devices: devices.filter((device) => userOf(device) === user) });
    this.changes++;
  }

  /** Those who have left are told of once. */
  change(device, state) {
    for (const [user, member] of this.members) {
      if (HAVE_LEFT.includes(member.state))
        this.members.delete(user);
      else if (member.state === 'creating')
        member.state = 'connected';
    }
    this.members.set(userOf(device), { state, devices: [device] });
    this.changes++;
  }

  toStanza(callId, attributes = {}) {
    const users = [...this.members].map(([user, { state, devices }]) => {
      const elements = devices.map((device) => (
        element('device', { jid: jidOf(device), pid: this.pidOf(device) }, this.abilities.get(device))));
      return element('user', { jid: `${user}@${USERS}`, state }, elements);
    });
    const about = { 'call-id': callId, media: this.media, 'transaction-id': this.changes };
    return element('group_info', { ...about, ...attributes }, users);
  }
}

module.exports = { Group, learnAbilities };
