'use strict';

// Tells which sources of a room need each other in a circle: each calls something of the next, and the last something
// of the first. Reads the object files, whose symbols know it best.
//
//     node testing/circles.js FOLDER [MOST]      fails when a circle has more than MOST files

const { execFileSync } = require('node:child_process');
const { readdirSync } = require('node:fs');
const path = require('node:path');

const [folder, most = Infinity] = process.argv.slice(2);

/** By object file: the symbols that it has, and those that it needs. */
function readSymbols(object) {
  const symbols = { has: [], needs: [] };
  for (const line of execFileSync('nm', ['-P', object], { encoding: 'utf8', maxBuffer: 1 << 28 }).split('\n')) {
    const [name, type] = line.split(' ');
    if (type === 'U')
      symbols.needs.push(name);
    else if (/^[TDBR]$/.test(type))
      symbols.has.push(name);
  }
  return symbols;
}

/** Sets of files of which each can be reached from each other. */
function findCircles(graph) {
  const order = new Map();
  const lowest = new Map();
  const trail = [];
  const circles = [];
  const visit = (file) => {
    order.set(file, order.size);
    lowest.set(file, order.get(file));
    trail.push(file);
    for (const next of graph.get(file)) {
      if (!order.has(next))
        visit(next);
      if (trail.includes(next))
        lowest.set(file, Math.min(lowest.get(file), lowest.get(next)));
    }
    if (lowest.get(file) === order.get(file))
      circles.push(trail.splice(trail.indexOf(file)));
  };
  for (const file of graph.keys())
    if (!order.has(file))
      visit(file);
  return circles.filter((circle) => circle.length > 1).sort((a, b) => b.length - a.length);
}

const objects = readdirSync(folder, { recursive: true }).filter((name) => name.endsWith('.o'));
const symbols = new Map(objects.map((name) => [name, readSymbols(path.join(folder, name))]));
const homes = new Map([...symbols].flatMap(([file, { has }]) => has.map((symbol) => [symbol, file])));
const graph = new Map([...symbols].map(([file, { needs }]) => (
  [file, new Set(needs.map((symbol) => homes.get(symbol)).filter((home) => home && home !== file))])));

const circles = findCircles(graph);
const shown = (file) => file.replace(/^.*\.dir\/src\//, '').replace(/\.cc\.o$/, '');
for (const circle of circles) {
  console.log(`${circle.length} files call each other in a circle:`);
  for (const file of circle.sort()) {
    const inside = [...graph.get(file)].filter((next) => circle.includes(next));
    console.log(`  ${shown(file)} -> ${inside.map(shown).sort().join(', ')}`);
  }
}
console.log(`${objects.length} files, ${circles.length} circles, the greatest of ${circles[0]?.length ?? 0}`);
process.exitCode = circles.some((circle) => circle.length > most) ? 1 : 0;
