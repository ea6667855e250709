import type { AddressInfo } from 'node:net';
import { createServer, type Server, type Socket } from 'node:net';
import { TLSSocket } from 'node:tls';
import { onTestFinished } from 'vitest';
import type { MailServer } from '../mail-server.ts';

// For mail.test, until the year 2126.
const key = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgscHl8gz/w6LWfJU+
ZDmcPa48W/AT1hFJ6/v9edLyKT2hRANCAASD+yFN/Szkx63yRE7XUMvxOKeOO+58
bK/EHC6FK0NpyAQC0rhJPDU6mJLvu3P6zWxLDCzjad8AW2M+my1QV6q9
-----END PRIVATE KEY-----`;
const cert = `-----BEGIN CERTIFICATE-----
MIIBfjCCASWgAwIBAgIUblcB+rYvAGEv0H2AqloDCXzjuWMwCgYIKoZIzj0EAwIw
FDESMBAGA1UEAwwJbWFpbC50ZXN0MCAXDTI2MTIyNjE5MDgyM1oYDzIxMjYxMjAy
MTkwODIzWjAUMRIwEAYDVQQDDAltYWlsLnRlc3QwWTATBgcqhkjOPQIBBggqhkjO
PQMBBwNCAASD+yFN/Szkx63yRE7XUMvxOKeOO+58bK/EHC6FK0NpyAQC0rhJPDU6
mJLvu3P6zWxLDCzjad8AW2M+my1QV6q9o1MwUTAdBgNVHQ4EFgQUNNWT/zWQ7PVF
zLGvUH+fUqiwYk0wHwYDVR0jBBgwFoAUNNWT/zWQ7PVFzLGvUH+fUqiwYk0wDwYD
VR0TAQH/BAUwAwEB/zAKBggqhkjOPQQDAgNHADBEAiA9KAtAJPrGu2iX8J8dZag/
kwu9xCZXkPu7lE7yGmwqCwIgIhuv83bUA8LJcFCy3rYSkCQB3Ww76wCABQipWBOP
xJU=
-----END CERTIFICATE-----`;

export const testCertificate = { key, cert };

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
