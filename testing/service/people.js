'use strict';
const { Service } = require('./service.js');
const [RINGS, ACTIVE, OVER] = [3, 6, 0];
const pause = (milliseconds) => new Promise((resolve) => { setTimeout(resolve, milliseconds); });
async function main() {
  const count = Number(process.argv[2] ?? 3);
  const service = await Service.start({settings: JSON.parse(process.argv[3] ?? '{}')});
  service.on('refusal', ({ tag, to, status }) => console.log(`the engine of ${to} refuses the stanza "${tag}" (status ${status})`));
  const hosts = Array.from({ length: count }, (_, i) => service.join(1001 + i));
  const [caller, ...callees] = hosts;
  await caller.startCall('C1', callees);
  await Promise.all(callees.map(async (host) => {
    await host.untilState(RINGS);
    await host.run('acceptCall', true, false);
    await host.untilState(ACTIVE);
  }));
  console.log('all in');
  await pause(3000);
  console.log(await service.relay.counts());
  await pause(3000);
  console.log(await service.relay.counts());
  for (const host of hosts) { await host.run('end', true); await host.untilState(OVER); }
  for (const host of hosts) for (const e of host.events.filter(({id}) => id === 71)) console.log(host.device, Object.keys(e.payload.call_ended_stats).length, e.payload.data_type, e.payload.call_ended_stats.jb_puts);
  await service.close();
}
main().catch((error) => { console.error(error); process.exit(1); });
