import type { AddressInfo } from 'node:net';
import { createServer, type Server, type Socket } from 'node:net';
import { TLSSocket } from 'node:tls';
import { onTestFinished } from 'vitest';
import type { MailServer } from '../../../../common/connectors/mailbox-settings.ts';
import { testCertificate } from './certificate.test-support.ts';

/** One connection as the server sees it. */
export interface FakeLine {
  socket: Socket;
  /** From here on TLS is spoken; what is sent before still goes in plain text. */
  startTls(): void;
  send(text: string): void;
}

/** A server on this machine. `talk` gets everything that arrives, as Latin-1. */
export async function fakeMailServer(
  tls: MailServer['tls'],
  talk: (line: FakeLine) => (data: string) => void,
): Promise<MailServer> {
  const open = new Set<Socket>();
  const server: Server = createServer((plain) => {
    open.add(plain);
    plain.on('error', () => {});
    let hear: (data: string) => void = () => {};
    const line: FakeLine = {
      socket: plain,
      startTls() {
        plain.removeAllListeners('data');
        listenTo(new TLSSocket(plain, { isServer: true, ...testCertificate }));
      },
      send: (text) => void line.socket.write(text, 'latin1'),
    };
    const listenTo = (socket: Socket) => {
      line.socket = socket;
      socket.on('error', () => {}).on('data', (data) => hear(data.toString('latin1')));
    };
    if (tls === 'implicit') line.startTls();
    else listenTo(plain);
    hear = talk(line);
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  onTestFinished(() => {
    for (const socket of open) socket.destroy();
    server.close();
  });
  return { host: '127.0.0.1', port: (server.address() as AddressInfo).port, tls };
}
