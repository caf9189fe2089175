'use strict';

// One page with the curves of all networks. It needs nothing but a browser.

const { COLUMNS, freezes } = require('./figures.js');

const WIDTH = 900;  // of the curves and their scales
const MARGIN = 12;  // for the last number below them
const LEFT = 80;  // of it belong to the scales
const GAP = 22;  // between two charts, for a title

const STYLE = `
  body { font: 14px/1.5 system-ui, sans-serif; color: #222; max-width: 1000px; margin: 2em auto; padding: 0 1em }
  h2 { margin: 2.5em 0 0 } h2 + p { margin: 0 0 .5em; color: #666 }
  table { border-collapse: collapse } td, th { padding: .15em .6em; text-align: right; border-bottom: 1px solid #ddd }
  td:first-child, th:first-child { text-align: left } th { font-weight: 600; vertical-align: bottom }
  .unit { font-weight: 400; color: #666 } .kept { color: #18794e } .broken { color: #c92a2a; font-weight: 600 }
  svg { display: block; width: 100% } text { font: 11px system-ui, sans-serif; fill: #666 }
  .title { fill: #222 } .scale { stroke: #ddd } .curve { fill: none; stroke-width: 1.5; stroke-linejoin: round }`;

const escape = (text) => `${text}`.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt()};`);

/** 1, 2 or 5 and zeros: so that about four lines fit below that value. */
function roundStep(most) {
  const power = 10 ** Math.floor(Math.log10(most / 4));
  return power * ([1, 2, 5].find((digit) => digit * power * 4 >= most) ?? 10);
}

/** A chart with time along it. What it draws is { title, colour, points: [[second, value]...], isArea, isStepped }. */
class Chart {
  constructor(top, height, seconds, highest) {
    Object.assign(this, { top, height, seconds, highest });
    this.parts = [];
  }

  x(second) {
    return (LEFT + (WIDTH - LEFT) * Math.min(Math.max(second / this.seconds, 0), 1)).toFixed(1);
  }
  y(value) {
    return (this.top + this.height * (1 - Math.min(value / this.highest, 1))).toFixed(1);
  }

  drawScale(unit) {
    const step = roundStep(this.highest);
    for (let value = 0; value <= this.highest; value += step) {
      this.parts.push(`<path class="scale" d="M${LEFT} ${this.y(value)}H${WIDTH}"/>
        <text x="${LEFT - 6}" y="${this.y(value)}" dy="4" text-anchor="end">${value}${value + step > this.highest ? ` ${unit}` : ''}</text>`);
    }
  }

  /** What the curves are stands over them, in their colours. */
  draw(curves) {
    const titles = curves.map(({ title, colour }) => `<tspan fill="${colour}">■</tspan> ${title}`).join('&#160;&#160; ');
    this.parts.push(`<text class="title" x="${LEFT}" y="${this.top - 7}">${titles}</text>`);
    for (const { colour, points, isArea, isStepped } of curves) {
      if (points.length === 0)
        continue;
      const line = points.map(([second, value], i) => (
        `${i === 0 ? 'M' : isStepped ? `H${this.x(second)}L` : 'L'}${this.x(second)} ${this.y(value)}`)).join('');
      this.parts.push(isArea
        ? `<path fill="${colour}" d="${line}V${this.y(0)}H${this.x(points[0][0])}Z"/>`
        : `<path class="curve" stroke="${colour}" d="${line}"/>`);
    }
  }

  /** Times at which something was wrong, { at, length in ms }. */
  drawBars(title, colour, times, row) {
    const [height, y] = [10, this.top + 16 * row];
    this.parts.push(`<text x="${LEFT - 6}" y="${y + 9}" text-anchor="end">${title}</text>
      <path class="scale" d="M${LEFT} ${y + height}H${WIDTH}"/>`);
    for (const { at, length } of times) {
      const width = Math.max((WIDTH - LEFT) * length / 1000 / this.seconds, 1);
      this.parts.push(`<rect x="${this.x(at)}" y="${y}" width="${width.toFixed(1)}" height="${height}" fill="${colour}"/>`);
    }
  }

  drawTime() {
    for (let second = 0; second <= this.seconds; second += 10)
      this.parts.push(`<text x="${this.x(second)}" y="${this.top + this.height + 14}" text-anchor="middle">${second}${second === 0 ? ' s' : ''}</text>`);
  }
}

/** The way's capacity from each moment on; none where it has no limit. */
function capacity({ stages, seconds }) {
  const points = stages.map(([second, { rate }]) => [second, rate / 1000]);
  return stages[0][1].rate ? [...points, [seconds, points.at(-1)[1]]] : [];
}

const highestOf = (values, least) => values.reduce((most, value) => Math.max(most, value), least);

/** The average of each half second: pictures and sound come more often. */
function average(points, key) {
  const sums = new Map();
  for (const point of points) {
    const slot = Math.floor(2 * point.at);
    const [sum, count] = sums.get(slot) ?? [0, 0];
    sums.set(slot, [sum + point[key], count + 1]);
  }
  return [...sums].sort(([a], [b]) => a - b).map(([slot, [sum, count]]) => [(slot + 0.5) / 2, sum / count]);
}

function drawCall(network, call) {
  const { seconds, samples, targets, views, delays, gaps } = call;
  const ofTargets = (key) => targets.map((point) => [point.at, point[key] / 1000]);
  const rates = { sent: samples.map(({ at, sent }) => [at, sent / 1000]), target: ofTargets('target') };
  const late = { picture: average(views, 'delay'), sound: average(delays, 'delay'), queue: samples.map(({ at, queue }) => [at, queue]) };

  const rateChart = new Chart(GAP, 170, seconds, highestOf([...rates.sent, ...rates.target].map(([, value]) => value), 100) * 1.1);
  rateChart.drawScale('kbit/s');
  rateChart.draw([
    { title: 'capacity', colour: '#e3e8ee', points: capacity(network), isArea: true, isStepped: true },
    { title: "the sender's estimate", colour: '#ffd8a8', points: ofTargets('estimate'), isStepped: true },
    { title: "the receiver's", colour: '#b2f2bb', points: ofTargets('peerEstimate').filter(([, rate]) => rate > 0), isStepped: true },
    { title: 'sent', colour: '#228be6', points: rates.sent },
    { title: 'target of the pictures', colour: '#e8590c', points: rates.target, isStepped: true },
  ]);
  const delayChart = new Chart(rateChart.top + rateChart.height + GAP + 6, 110, seconds,
    highestOf(Object.values(late).flat().map(([, value]) => value), 300) * 1.1);
  delayChart.drawScale('ms');
  delayChart.draw([
    { title: 'in the queue', colour: '#ced4da', points: late.queue, isArea: true },
    { title: 'picture late', colour: '#228be6', points: late.picture },
    { title: 'sound late', colour: '#2f9e44', points: late.sound },
  ]);
  const faults = new Chart(delayChart.top + delayChart.height + 10, 44, seconds, 1);
  const lost = samples.filter((sample) => sample.lost > 0).map(({ at, lost: share }) => ({ at: at - 0.5, length: 500 * Math.min(share * 4, 1) }));
  faults.drawBars('packets lost', '#868e96', lost, 0);
  faults.drawBars('freezes', '#228be6', freezes(call), 1);
  faults.drawBars('sound gaps', '#2f9e44', gaps, 2);
  faults.drawTime();
  const height = faults.top + faults.height + 20;
  return `<svg viewBox="0 0 ${WIDTH + MARGIN} ${height}">${[rateChart, delayChart, faults].flatMap(({ parts }) => parts).join('\n')}</svg>`;
}

function tellPromise({ text, unit, limit, value, isKept }) {
  return `<span class="${isKept ? 'kept' : 'broken'}">${isKept ? '✓' : '✗'} ${escape(text)}: ${value} ${unit}</span> (at most ${limit})`;
}

function tellCount(calls) {
  return calls > 1 ? `The figures are medians of ${calls} calls, the curves those of the first.` : 'Each network had one call.';
}

/** `summaries` are those of networks.js. The curves are those of each network's first call. */
function writePage(summaries) {
  const head = COLUMNS.map(({ title, unit }) => `<th>${title}<br><span class="unit">${unit}</span></th>`).join('');
  const rows = summaries.map(({ network, figures, load }) => (
    `<tr><td><a href="#${network.name}">${escape(network.text)}</a></td>${[...figures, load].map((figure) => `<td>${figure}</td>`).join('')}</tr>`));
  const sections = summaries.map(({ network, calls, promises }) => `
<h2 id="${network.name}">${escape(network.text)}</h2>
<p>${promises.map(tellPromise).join('<br>') || 'Nothing is promised here.'}</p>
${drawCall(network, calls[0])}`);
  return `<!doctype html>
<html lang="en"><meta charset="utf-8"><title>Calls over bad networks</title><style>${STYLE}</style>
<h1>Calls over bad networks</h1>
<p>The caller's pictures and voice, as they reach the callee. ${tellCount(summaries[0].calls.length)} "Load" is what the computer had to do: above the number of its processors, delays tell little.</p>
<table><tr><th>Network</th>${head}<th>load</th></tr>
${rows.join('\n')}
</table>
${sections.join('\n')}
</html>
`;
}

module.exports = { writePage };
