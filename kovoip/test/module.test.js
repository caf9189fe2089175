'use strict';

const assert = require('node:assert');
const { execFileSync } = require('node:child_process');
const { existsSync, readFileSync } = require('node:fs');
const { test } = require('node:test');
const { runInHost } = require('./host');

test('the package exports its fifty functions, and the numbers by name', async () => {
  const kovoip = require(process.env.KOVOIP);
  assert.strictEqual(Object.keys(kovoip).length, 50);
  assert.ok(Object.values(kovoip).every((value) => typeof value === 'function'));
  const { default: whole, ...named } = await import(`${process.env.KOVOIP}/index.js`);
  const numbers = Object.fromEntries(Object.entries(named).filter(([name]) => /^[A-Z]/.test(name)));
  assert.deepStrictEqual({ ...named }, { ...whole, ...numbers });
  assert.deepStrictEqual([kovoip.CallState.CallActive, numbers.EventId.CallStateChanged, numbers.Status.NotActive], [6, 16, 670007]);
});

test('the declarations name what there is', () => {
  const declarations = readFileSync(`${process.env.KOVOIP}/index.d.ts`, 'utf8');
  const declared = new Set([...declarations.matchAll(/^export function (\w+)/gm)].map(([, name]) => name));
  assert.deepStrictEqual([...declared].sort(), Object.keys(require(process.env.KOVOIP)).sort());

  const root = `${__dirname}/../../kocall`;
  const tables = {
    EventId: 'engine/include/ko/call_events.def',
    CallState: 'engine/include/ko/call_states.def',
    ParticipantState: 'engine/include/ko/participant_states.def',
    VideoState: 'foundation/include/ko/video_states.def',
    CallLogResult: 'engine/include/ko/call_log_results.def',
  };
  for (const [name, table] of Object.entries(tables)) {
    const [, values] = declarations.match(new RegExp(`enum ${name} {(.*?)}`, 's'));
    const rows = readFileSync(`${root}/${table}`, 'utf8').matchAll(/^KO_\w+\((\d+)/gm);
    assert.deepStrictEqual([...values.matchAll(/= (\d+)/g)].map((m) => m[1]), [...rows].map((m) => m[1]), name);
  }
});

test('what a library and the add-on both define is one in the process', () => {
  // Symbols as nm lists them: [name, type, file]. Type u and V are for what each file defines that uses it.
  // The names of types (_ZTI, _ZTS) are compared as texts.
  const run = (...command) => execFileSync(command[0], command.slice(1), { encoding: 'utf8', env: { PATH: process.env.PATH }, maxBuffer: Infinity });
  const symbols = (...args) => run('nm', '-A', '--defined-only', ...args).split('\n').map((line) => line.split(/[ @]/).slice(0, 3).reverse());
  const addOn = `${process.env.KOVOIP}/kovoip.node`;
  const own = new Map(symbols(existsSync(`${addOn}.debug`) ? `${addOn}.debug` : addOn));
  const exported = new Map(symbols('-D', addOn));
  const libraries = [...run('ldd', addOn).matchAll(/=> (\S+) /g)].map(([, library]) => library);
  assert.ok(libraries.length > 0);
  // All at once: each start of nm costs more than its work.
  const doubled = symbols('-D', ...libraries).filter(([name, type]) => /[uV]/.test(type) && !/^_ZT[IS]/.test(name) && own.has(name) && !exported.has(name));
  assert.deepStrictEqual(doubled, []);
});

test('the package can be loaded again, also after a worker has tried, and where only such add-ons are allowed', () => {
  runInHost(async () => {
    const { Worker } = require('node:worker_threads');
    const loadAgain = () => {
      delete require.cache[require.resolve(process.env.KOVOIP)];
      return require(process.env.KOVOIP);
    };
    assert.strictEqual(loadAgain().eventToStr(16), 'EVENT: Call state changed');
    await new Promise((resolve) => new Worker(process.env.KOVOIP).on('error', resolve));
    const again = loadAgain();
    again.init(SELF);
    again.cleanup();
  }, 0, ['--force-context-aware']);
});

test('questions are answered without a call, and before init', () => {
  runInHost(() => {
    assert.strictEqual(kovoip.eventToStr(16), 'EVENT: Call state changed');
    assert.strictEqual(kovoip.eventToStr(), 'EVENT: Undefined event');
    assert.strictEqual(kovoip.eventToStr(118), 'UNKNOWN EVENT');
    assert.strictEqual(kovoip.getCallInfo().call_state, 0);
    assert.strictEqual(kovoip.debugGetStatisticString(), '');
  });
});
