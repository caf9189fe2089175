'use strict';

// Tells which source files call each other in a circle, from what their objects define and use. Media ask the call
// engine through the doors of kocall/context/, behind which tests put a simulated call: those calls don't count.
//
//     node testing/circles.js BUILD_FOLDER      fails when a circle has more than six files

const { execFileSync } = require('node:child_process');
const { readFileSync } = require('node:fs');
const path = require('node:path');

const ENGINE = 'kocall/engine/';
const MOST_FILES = 6;
const folder = process.argv[2];

const sourceOf = (object) => object.replace(/CMakeFiles\/[^/]+\.dir\/|\.o$/g, '');

/** For each file the others that it calls, each with the names that it uses. */
function readCalls() {
  const objects = JSON.parse(readFileSync(path.join(folder, 'compile_commands.json')))
    .map(({ command }) => / -o (\S+)/.exec(command)[1]).filter((object) => object.includes('.dir/src/')).sort();
  const listing = execFileSync('nm', ['-A', '-P', '-C', ...objects],
    { cwd: folder, encoding: 'utf8', maxBuffer: 2 ** 30 });
  // What inline functions and templates use, their callers use.
  const symbols = Array.from(listing.matchAll(/^(.*\.o): (.*) ([TDBRU])(?: [0-9a-f]+)*\s*$/gm),
    ([, object, name, kind]) => ({ file: sourceOf(object), name, isUse: kind === 'U' }));

  const owners = new Map(symbols.filter(({ isUse }) => !isUse).map(({ file, name }) => [name, file]));
  const calls = new Map(objects.map((object) => [sourceOf(object), new Map()]));
  for (const { file, name, isUse } of symbols) {
    const owner = owners.get(name);
    const isThroughDoor = owner?.startsWith(ENGINE) && !file.startsWith(ENGINE);
    if (!isUse || !owner || isThroughDoor)
      continue;
    const names = calls.get(file).get(owner) ?? [];
    calls.get(file).set(owner, [...names, name.replace(/\(.*/, '')]);
  }
  return calls;
}

/** Tarjan's algorithm: files that reach each other lie side by side on its stack. */
function findCircles(calls) {
  const circles = [];
  const order = new Map();
  const stack = [];
  const visit = (file) => {
    const own = order.size;
    order.set(file, own);
    stack.push(file);
    let first = own;
    for (const other of calls.get(file).keys()) {
      if (!order.has(other))
        first = Math.min(first, visit(other));
      else if (stack.includes(other))
        first = Math.min(first, order.get(other));
    }
    if (first === own)
      circles.push(stack.splice(stack.indexOf(file)));
    return first;
  };
  for (const file of calls.keys())
    if (!order.has(file))
      visit(file);
  return circles.filter(({ length }) => length > 1).sort((a, b) => a.length - b.length);
}

const calls = readCalls();
const circles = findCircles(calls);
for (const circle of circles) {
  console.log(`${circle.length} files call each other in a circle:`);
  for (const file of circle.sort()) {
    console.log(`  ${file}`);
    for (const [other, names] of calls.get(file))
      if (circle.includes(other))
        console.log(`    ${path.basename(other)}: ${names.join(', ')}`);
  }
}
process.exitCode = circles.some(({ length }) => length > MOST_FILES) ? 1 : 0;
