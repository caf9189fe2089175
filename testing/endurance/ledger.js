'use strict';

// What the processes of engines use, over time.

const fs = require('node:fs');
const path = require('node:path');
const { setTimeout: pause } = require('node:timers/promises');

const FOLDER = path.join(__dirname, '../../build/endurance');
const TICKS = 100;  // of processor time, a second
const MEGABYTE = 2 ** 20;

const COLUMNS = { cpu: '% of a core', heap: 'MB of heap', memory: 'MB in all', threads: 'threads', files: 'files' };

/** How much more than before the heap may hold when an engine is idle again, and in the course of a call. */
const MOST_GROWTH = 2;
/** The same for the whole process, script too. Sanitizers keep what was freed. */
const MOST_GROWTH_IN_ALL = process.env.LD_PRELOAD ? Infinity : 60;

const median = (values) => [...values].sort((a, b) => a - b)[values.length >> 1];

/** Processor time in seconds, and what the process has now. */
async function look(host) {
  const { pid } = host.process;
  const read = (name) => fs.readFileSync(`/proc/${pid}/${name}`, 'utf8');
  const [user, system] = read('stat').replace(/.*\) /, '').split(' ').slice(11, 13).map(Number);
  const { heap, script } = await host.memory();
  return {
    time: (user + system) / TICKS,
    heap: heap / MEGABYTE,
    script: script / MEGABYTE,
    memory: Number(/VmRSS:\s*(\d+)/.exec(read('status'))[1]) / 1024,
    threads: fs.readdirSync(`/proc/${pid}/task`).length,
    files: fs.readdirSync(`/proc/${pid}/fd`).length,
  };
}

/** One line for each look at the engines on the screen, and one for each engine in a table that stays behind. */
class Ledger {
  constructor(name) {
    fs.mkdirSync(FOLDER, { recursive: true });
    this.file = path.join(FOLDER, `${name}.csv`);
    fs.writeFileSync(this.file, 'second,what,engine,cpu,heap,script,memory,threads,files\n');
    this.began = Date.now();
    this.looks = [];  // for each time a map by device
    this.faults = [];
  }

  fault(text) {
    this.faults.push(text);
    this.say(`! ${text}`);
  }

  say(text) {
    console.log(`${((Date.now() - this.began) / 60000).toFixed(1).padStart(5)} min  ${text}`);
  }

  /** With "least to most" where there are many engines. */
  async note(hosts, what) {
    const now = Date.now();
    const before = this.looks.at(-1);
    const entries = await Promise.all(hosts.map(async (host) => [host.device, await look(host)]));
    for (const [device, entry] of entries) {
      const earlier = before?.entries.get(device);
      entry.cpu = earlier ? 100000 * (entry.time - earlier.time) / (now - before.now) : 0;
      const figures = ['cpu', 'heap', 'script', 'memory', 'threads', 'files'].map((name) => Number(entry[name].toFixed(2)));
      fs.appendFileSync(this.file, `${[Math.round((now - this.began) / 1000), what, device, ...figures].join()}\n`);
    }
    this.looks.push({ now, what, entries: new Map(entries) });
    const texts = Object.entries(COLUMNS).map(([name, unit]) => {
      const values = entries.map(([, entry]) => Math.round(entry[name])).sort((a, b) => a - b);
      const shown = values.length > 2 ? `${values[0]} to ${values.at(-1)}` : values.join(' and ');
      return `${shown} ${unit}`;
    });
    this.say(`${what}: ${texts.join(', ')}`);
  }

  /** Whether the heap grows during a call: its second quarter beside its last one. */
  checkCourse(looks, devices) {
    const quarter = looks.length >> 2;
    if (quarter === 0)
      return;
    for (const device of devices) {
      const heapIn = (part) => median(part.map(({ entries }) => entries.get(device).heap));
      const growth = heapIn(looks.slice(-quarter)) - heapIn(looks.slice(quarter, 2 * quarter));
      if (growth > MOST_GROWTH)
        this.fault(`the heap of ${device} grew by ${growth.toFixed(1)} MB in half of the call`);
    }
  }

  /** Whether idle engines have more than they had earlier; they get a while to give things back. */
  async checkIdle(hosts, earlier) {
    const excess = async (host) => {
      const [now, before] = [await look(host), earlier.entries.get(host.device)];
      return [
        now.threads > before.threads && `${now.threads} threads, not ${before.threads}`,
        now.files > before.files && `${now.files} open files, not ${before.files}`,
        now.heap > before.heap + MOST_GROWTH && `${now.heap.toFixed(1)} MB on the heap, not ${before.heap.toFixed(1)}`,
        now.memory > before.memory + MOST_GROWTH_IN_ALL && `${Math.round(now.memory)} MB in all, not ${Math.round(before.memory)}`,
      ].filter(Boolean);
    };
    for (const host of hosts) {
      let found = await excess(host);
      for (let i = 0; i < 50 && found.length > 0; i++) {
        await pause(200);
        found = await excess(host);
      }
      found.forEach((text) => this.fault(`${host.device} kept ${text}`));
    }
  }

  /** Tells how it went. */
  close() {
    const { faults } = this;
    if (faults.length > 0)
      process.exitCode = 1;
    console.log(faults.length > 0 ? `\n${faults.length} things went wrong:\n${faults.join('\n')}` : '\nNothing went wrong.');
  }
}

module.exports = { Ledger };
