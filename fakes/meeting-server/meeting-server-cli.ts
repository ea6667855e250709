// Starts the meeting server for work by hand: RELAY_PORT=8787 npm run meeting-server
import { networkInterfaces } from 'node:os';
import { MeetingServer } from './meeting-server.ts';

const { port } = await MeetingServer.start({
  port: Number(process.env.RELAY_PORT ?? 8787),
  host: '0.0.0.0',
  log: (text) => console.log(text),
});
const hosts = Object.values(networkInterfaces())
  .flatMap((entries) => entries ?? [])
  .filter(({ family }) => family === 'IPv4')
  .map(({ address }) => address);
console.log('Meeting server. Enter its address on each PC, in Settings › Devices › Connection:');
for (const host of hosts) console.log(`  ws://${host}:${port}`);
