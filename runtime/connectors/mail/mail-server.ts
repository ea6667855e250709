import type { Socket } from 'node:net';
import type { ConnectionOptions, TLSSocket } from 'node:tls';

/** How connections are opened; absent ones are the machine's own. */
export interface MailSockets {
  net?(address: { host: string; port: number }): Socket;
  tls?(options: ConnectionOptions): TLSSocket;
}

export interface MailLogin {
  user: string;
  password: string;
}
