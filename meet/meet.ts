// The meeting server, a program of its own: RELAY_PORT=8787 node meet.js
import { networkInterfaces } from 'node:os';
import { normalizeRelayUrl } from '../common/devices/relay-url.ts';
import { fsErrorData } from '../common/error-data.ts';
import { errorText } from '../common/errors.ts';
import { MeetingServer } from './meeting-server.ts';

const server = new MeetingServer();
const port = Number(process.env.RELAY_PORT || 8787);
server.listen(port, '0.0.0.0').then(sayAddresses, (error: unknown) => {
  console.error(`The meeting server did not start on port ${port}: ${fsErrorData(error)?.message ?? errorText(error)}`);
  process.exit(1);
});

function sayAddresses(): void {
  const addresses = Object.values(networkInterfaces())
    .flatMap((entries) => entries ?? [])
    .filter(({ family, internal }) => family === 'IPv4' && !internal)
    .map(({ address }) => `ws://${address}:${server.port}`);
  // Devices take no unencrypted address of the internet.
  const inNetwork = addresses.filter((address) => normalizeRelayUrl(address));
  console.log(`The meeting server runs on port ${server.port}. For Settings › Devices on each device:`);
  for (const address of inNetwork) console.log(`  ${address}`);
  if (inNetwork.length < addresses.length)
    console.log('  over the internet: the wss:// address of a TLS proxy, such as Caddy, that you put in front of it');
}
