'use strict';

// The engine as the tests use it: what it tells script is kept, and messages of the service are made from few words.

const kovoip = require(process.env.KOVOIP);

const USERS = 'user.example';
const SELF = `1001.0:0@${USERS}`;
const LONGEST_SILENCE = 10000;

const seen = { events: [], stanzas: [] };
let heard = () => {};
function record(list, entry) {
  list.push(entry);
  heard();
}

function start() {
  kovoip.registerEventCallback((...event) => record(seen.events, event));
  kovoip.registerSignalingXmppCallback((...stanza) => record(seen.stanzas, stanza));
  kovoip.init(SELF);
}

function forget() {
  seen.events.length = seen.stanzas.length = 0;
}

/** Lets `begin` do something that calls back, and waits for that. */
function answerTo(what, begin) {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      const events = seen.events.map(([id]) => kovoip.eventToStr(id));
      const stanzas = seen.stanzas.map(([, , [tag]]) => tag);
      reject(new Error(`waited in vain for ${what}; there were [${events}] and the stanzas [${stanzas}]`));
    }, LONGEST_SILENCE);
    begin((result) => {
      clearTimeout(timer);
      resolve(result);
    });
  });
}

/** Waits until that is so, which events and stanzas change. */
async function until(isThere) {
  while (!isThere())
    await answerTo(isThere, (resolve) => { heard = resolve; });
}

/** The payload of the first event of that kind, once it came. */
async function event(id) {
  await until(() => seen.events.some(([other]) => other === id));
  return seen.events.find(([other]) => other === id)[1];
}

const hasEnded = () => until(() => seen.events.some(([id, payload]) => id === 16 && payload.call_state === 0));

/** Calls a function of the add-on and waits for its result. */
const call = (name, ...args) => answerTo(`the result of ${name}`, (resolve) => { kovoip[name](...args, resolve); });

const bytes = (text) => [...Buffer.from(text)];

/** An offer, with these elements besides those that each one has. */
function offer(callId, creator, elements = []) {
  return ['offer', { 'call-id': callId, 'call-creator': creator }, [
    ['audio', { enc: 'opus', rate: 16000 }, null],
    ['encopt', { keygen: 2 }, null],
    ['enc', { count: 0 }, Array(32).fill(5)],
    ['voip_settings', { uncompressed: '1' }, bytes('{}')],
    ['relay', { 'call-id': callId }, [
      ['token', null, [1]],
      ['te2', { relay_id: 1, token_id: 0 }, [10, 0, 0, 1, 31, -112]],
    ]],
    ...elements,
  ]];
}

function groupInfo(...users) {
  const user = (name) => ['user', { jid: `${name}@${USERS}` }, [['device', { jid: `${name}.0:1@${USERS}` }, null]]];
  return ['group_info', { media: 'audio', 'transaction-id': 1 }, users.map(user)];
}

module.exports = { kovoip, USERS, SELF, seen, start, forget, until, event, hasEnded, call, bytes, offer, groupInfo };
