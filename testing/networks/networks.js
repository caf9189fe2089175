'use strict';

// Video calls over a table of networks: what the rate control makes of them.

const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { parseArgs } = require('node:util');
const { NETWORKS } = require('./table.js');
const { COLUMNS } = require('./figures.js');
const { median } = require('./median.js');
const { MeasuredCall } = require('./measured_call.js');
const { writePage } = require('./page.js');
const { runAll } = require('./run_all.js');

const USAGE = `./dev networks [NAME...] [--runs N] [--together N]

Makes video calls over a table of networks. For each it prints what became of
the caller's pictures and voice, and writes a page with curves.

  --runs 5       each network five times; the figures are medians
  --together 2   so many calls at the same time; by default half as many as the
                 computer has processors. Delays tell little when it has more to
                 do than it can.

Networks: ${NETWORKS.map(({ name }) => name).join(', ')}`;
const TOGETHER = Math.max(1, os.cpus().length >> 1);
const FILE = path.join(__dirname, '../../build/networks.html');

const format = (value, digits = 0) => (Number.isFinite(value) ? value.toFixed(digits) : '-');

/** One network's calls, and their figures. */
function summarize(network, calls) {
  return {
    network,
    calls,
    load: format(Math.max(...calls.map(({ load }) => load)), 1),
    figures: COLUMNS.map(({ of, digits }) => format(median(calls.map(of)), digits)),
    promises: (network.promises ?? []).map(({ text, unit, limit, of }) => {
      const value = median(calls.map(of));
      return { text, unit, limit, value: Number.isFinite(value) ? format(value, 1) : 'never', isKept: value <= limit };
    }),
  };
}

function printTable(summaries) {
  const rows = [
    ['', ...COLUMNS.map(({ title }) => title), 'load'],
    ['', ...COLUMNS.map(({ unit }) => unit), ''],
    ...summaries.map(({ network, figures, load }) => [network.name, ...figures, load]),
  ];
  const widths = rows[0].map((_, i) => Math.max(...rows.map((row) => row[i].length)));
  for (const row of rows)
    console.log(row.map((text, i) => (i === 0 ? text.padEnd(widths[i]) : text.padStart(widths[i]))).join('  '));
  console.log();
  for (const { network, promises } of summaries)
    for (const { text, unit, limit, value, isKept } of promises)
      console.log(`${isKept ? 'kept  ' : 'BROKEN'}  ${network.name}: ${text}: ${value} ${unit} (at most ${limit})`);
}

async function main() {
  const { values, positionals: names } = parseArgs({
    allowPositionals: true,
    options: { runs: { type: 'string', default: '1' }, together: { type: 'string', default: `${TOGETHER}` }, help: { type: 'boolean' } },
  });
  const unknown = names.find((name) => !NETWORKS.some((network) => network.name === name));
  if (values.help || unknown) {
    console.log(unknown ? `There is no network "${unknown}".\n\n${USAGE}` : USAGE);
    process.exit(unknown ? 2 : 0);
  }
  const networks = NETWORKS.filter(({ name }) => names.length === 0 || names.includes(name));
  const [runs, together] = [Number(values.runs), Number(values.together)];
  if (!(runs >= 1 && together >= 1))
    throw new Error('--runs and --together take a number');
  const seconds = runs * networks.reduce((sum, network) => sum + network.seconds, 0) / together;
  console.log(`Calls over ${networks.length} networks, which takes about ${Math.ceil(seconds / 60)} minutes.\n`);

  const calls = networks.map(() => []);
  const jobs = Array.from({ length: runs }, (_, run) => networks.map((network, i) => async () => {
    calls[i].push(await new MeasuredCall(network, run + 1).run());
  })).flat();
  await runAll(jobs, together);

  const summaries = networks.map((network, i) => summarize(network, calls[i]));
  printTable(summaries);
  fs.writeFileSync(FILE, writePage(summaries));
  console.log(`\nThe curves: ${path.relative(process.cwd(), FILE)}`);
}

process.on('uncaughtException', (error) => {
  console.error(`\nThat failed: ${error.message}`);
  process.exit(1);
});
main();
