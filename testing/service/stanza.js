'use strict';

// Stanzas are trees: [tag, attributes, content], the content being elements or bytes. The service names devices by
// `user:number`.

/** The domain of users that the engine is built with. */
const USERS = 'user.example';

const attributeToIncoming = (value) => (typeof value === 'object' ? { _jid: value } : value);

/** What an engine hands out, in the form that engines take. */
function toIncoming([tag, attributes, content]) {
  const entries = Object.entries(attributes ?? {});
  return [
    tag,
    Object.fromEntries(entries.map(([name, value]) => [name, attributeToIncoming(value)])),
    content ? content.map((part) => (Array.isArray(part) ? toIncoming(part) : part)) : null,
  ];
}

const children = ([, , content], tag) => (content ?? []).filter((part) => part[0] === tag);
const child = (element, tag) => children(element, tag)[0];

/** Engines refuse an empty list. */
const element = (tag, attributes, content = []) => [tag, attributes, content.length > 0 ? content : null];

/** The element without its children of these tags, and with others. */
const replaceChildren = ([tag, attributes, content], removed, added) => (
  element(tag, attributes, [...(content ?? []).filter((part) => !removed.includes(part[0])), ...added]));

const jidOf = (device) => `${device.replace(':', '.0:')}@${USERS}`;

/** From a text or an attribute. Without a number, a JID means the user's first device. */
function deviceOf(jid) {
  if (jid._jid)
    return `${jid._jid.user}:${jid._jid.device ?? 0}`;
  const [, user, number] = jid.match(/^([^.:@]+)(?:\.\d+)?(?::(\d+))?@/);
  return `${user}:${number ?? 0}`;
}
const userOf = (device) => device.split(':')[0];

module.exports = { USERS, toIncoming, children, child, element, replaceChildren, jidOf, deviceOf, userOf };
