import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { onTestFinished } from 'vitest';

/** A listener on the way to a server: it passes everything on and keeps a copy. */
export interface RecordedLine {
  port: number;
  /** All that was sent, in both directions. */
  bytes(): Buffer;
  /** What each connection sent to the server. */
  sent: Buffer[][];
  /** Speaks on the newest WebSocket in the client's place. */
  inject(bytes: Uint8Array): void;
}

export async function recordLine(to: { host: string; port(): number | undefined }, at = { host: to.host, port: 0 }) {
  const all: Buffer[] = [];
  const sent: Buffer[][] = [];
  let newest: Socket | undefined;
  const server = createServer((client) => {
    const own: Buffer[] = [];
    sent.push(own);
    const onward = connect({ host: to.host, port: to.port() ?? 0, localAddress: to.host });
    client.once('data', (bytes) => bytes.includes('GET /ws') && (newest = onward));
    client.on('data', (bytes) => void [own, all].map((kept) => kept.push(bytes))).pipe(onward);
    onward.on('data', (bytes) => void all.push(bytes)).pipe(client);
    client.on('error', () => onward.destroy()).on('close', () => onward.destroy());
    onward.on('error', () => client.destroy()).on('close', () => client.destroy());
  });
  await once(server.listen(at.port, at.host), 'listening');
  onTestFinished(() => void server.close());
  const line: RecordedLine = {
    port: (server.address() as AddressInfo).port,
    bytes: () => Buffer.concat(all),
    sent,
    inject: (bytes) => void newest?.write(bytes),
  };
  return line;
}
