import { connect, isIP, type Socket } from 'node:net';
import { connect as connectTls, TLSSocket } from 'node:tls';
import type { MailServer } from '../../../../common/connectors/mailbox-settings.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import type { MailSockets } from '../mail-server.ts';
import { mailTransportError } from './mail-transport-error.ts';

const connectMs = 20 * secondMs;

/** Mail bridges on this computer sign their certificates themselves. */
const uncheckedHosts = ['127.0.0.1', 'localhost', '::1'];

/** For "starttls" the socket is still in plain text: `upgradeToTls` comes before anything that matters. */
export function openMailSocket(server: MailServer, sockets: MailSockets = {}): Promise<Socket> {
  const { host, port, tls } = server;
  const socket = tls === 'implicit' ? tlsSocket(server, sockets) : (sockets.net ?? connect)({ host, port });
  socket.setKeepAlive(true, minuteMs);
  return waitConnected(socket, host);
}

export function upgradeToTls(socket: Socket, server: MailServer, sockets: MailSockets = {}): Promise<Socket> {
  return waitConnected(tlsSocket(server, sockets, socket), server.host);
}

function tlsSocket({ host, port }: MailServer, sockets: MailSockets, socket?: Socket): TLSSocket {
  return (sockets.tls ?? connectTls)({
    ...(socket ? { socket } : { port }),
    host,
    ...(!isIP(host) && { servername: host }),
    rejectUnauthorized: !uncheckedHosts.includes(host),
  });
}

function waitConnected(socket: Socket, host: string, ms = connectMs): Promise<Socket> {
  // A reader hears of failures when it reads; without this listener one in between would end the process.
  socket.on('error', () => {});
  const isTls = socket instanceof TLSSocket;
  if (!isTls && !socket.connecting && !socket.destroyed) return Promise.resolve(socket);
  return new Promise((resolve, reject) => {
    const fail = (error: unknown) => {
      unrefTimers.clear(timer);
      socket.destroy();
      reject(mailTransportError(error, host));
    };
    const closed = () => fail(new Error('closed'));
    const timer = unrefTimers.set(() => fail({ code: 'ETIMEDOUT' }), ms);
    socket.once('error', fail).once('close', closed);
    socket.once(isTls ? 'secureConnect' : 'connect', () => {
      unrefTimers.clear(timer);
      socket.off('error', fail).off('close', closed);
      resolve(socket);
    });
  });
}

export function writeSocket(socket: Socket, data: Uint8Array | string): Promise<void> {
  return new Promise((resolve, reject) => {
    if (socket.destroyed || !socket.writable) reject(new Error('closed'));
    else socket.write(data, (error) => (error ? reject(error) : resolve()));
  });
}
