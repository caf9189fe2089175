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
  constructor(media, abilities) {
    this.media = media;
    this.abilities = abilities;
    this.changes = 0;
    this.members = new Map();  // by user: { state, devices }
    this.pids = new Map();  // by device, for the whole call
  }

  /** The number by which the relays know a device. */
  pidOf(device) {
    if (!this.pids.has(device))
      this.pids.set(device, this.pids.size);
    return this.pids.get(device);
  }

  /** Of all members in that state. */
  devicesIn(state) {
    return [...this.members.values()].filter((member) => member.state === state).flatMap(({ devices }) => devices);
  }

  /** Of the user who has this one. */
  devicesOf(device) {
    return this.members.get(userOf(device))?.devices ?? [];
  }

  /** An offer names members and calls devices: of new users, or of some that it names. */
  invite(named, called) {
    const calledUsers = new Set(called.map(userOf));
    const present = named.filter((device) => !calledUsers.has(userOf(device)) && !this.members.has(userOf(device)));
    for (const device of present)
      this.members.set(userOf(device), { state: present.length > 1 ? 'connected' : 'creating', devices: [device] });
    for (const user of calledUsers)
      this.members.set(user, { state: 'receipt', devices: called.filter((device) => userOf(device) === user) });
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
