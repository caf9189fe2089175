'use strict';

// What both sides of a call report about it, beside what the relay counted.

const STATISTICS = 71;
const HEADERS = 28;  // of IP and UDP, which the engines count
const ON_THE_WAY = 0.05;  // the relay doesn't know how long lost datagrams were, and counts doubled ones twice

/** The report of the last call. */
function reportOf(host) {
  return host.events.filter(({ id, payload }) => id === STATISTICS && payload.is_last_field_stats_report).at(-1)?.payload.call_ended_stats;
}

/** Both sides of a call between two that went over the relay; `counts` are the relay's at its end. */
function compareReports(ledger, hosts, counts) {
  const reports = hosts.map(reportOf);
  const check = (what, one, other, tolerance) => {
    const isEqual = Math.abs(one - other) <= tolerance * Math.max(one, other) + 20;
    ledger.say(`  ${what}: ${one}, ${other}`);
    if (!isEqual)
      ledger.fault(`${what}: ${one} and ${other} don't agree`);
  };
  hosts.forEach((host, i) => {
    const [own, peer] = [reports[i], reports[1 - i]];
    const { device } = host;
    const user = device.split('.')[0];
    const { packetsIn, packetsOut, bytesIn, bytesOut, allocates, pings, lostIn, lostOut } = counts[`${user}:0`];
    const [all, back] = [packetsIn + allocates + pings, packetsOut + allocates + pings];
    check(`bytes sent by ${user}, by its report and the relay's`, own.tx_total_bytes,
      Math.round((bytesIn + HEADERS * all) * (all + lostIn) / all), ON_THE_WAY);
    check(`bytes received by ${user}`, own.rx_total_bytes, Math.round((bytesOut + HEADERS * back) * back / (back + lostOut)), ON_THE_WAY);
    check(`length of the call of ${user} and the other side in ms`, own.call_t, peer.call_t, 0.001);
    ledger.say(`  ${user} video packets sent ${own.video_tx_packets}, received there ${peer.video_rx_packets}`);
  });
}

module.exports = { compareReports };
