import type { Duplex } from 'node:stream';
import { WebSocket } from 'ws';
import { countAsKnown } from '../../net/incoming/bounded-server.ts';
import { GuestPlaces } from '../../net/incoming/guest-places.ts';

/** Of those that have said who they are and not proved it. On a slow line that takes a while, and crowds come quickly. */
const unproven = { each: 64, all: 256 };
/** Of those that were refused, and may be slow to hear it. */
const refused = { each: 8, all: 16 };
const maxFirstWord = 16 * 1024;
const maxUnprovenBytes = 64 * 1024;

/**
 * The sockets on which other devices link. Each is one of the server's idle connections until it has said its first word,
 * which is short. No more is read than its proof needs before that has come.
 */
export class LinkPlaces {
  readonly #heard = new Set<WebSocket>();
  readonly #unproven = new GuestPlaces<WebSocket>(unproven, (socket) => socket.terminate());
  readonly #refused = new GuestPlaces<WebSocket>(refused, (socket) => socket.terminate());
  readonly #letSpeak = new WeakMap<WebSocket, () => void>();

  constructor(private readonly maxProven: number) {}

  get isFull(): boolean {
    const open = [...this.#heard].filter(({ readyState }) => readyState === WebSocket.OPEN);
    return open.length >= this.maxProven + unproven.all;
  }

  /** Before anybody else listens to the socket. */
  add(socket: WebSocket, connection: Duplex, address: string): void {
    let bytes = 0;
    const count = ({ length }: Buffer) => {
      bytes += length;
      if (bytes > maxFirstWord && !this.#heard.has(socket)) socket.terminate();
      else if (bytes > maxUnprovenBytes) socket.pause();
    };
    connection.on('data', count);
    this.#letSpeak.set(socket, () => {
      connection.off('data', count);
      if (bytes > maxUnprovenBytes) socket.resume();
    });
    socket.once('message', () => {
      countAsKnown(connection);
      this.#heard.add(socket);
      this.#unproven.add(socket, address);
    });
    socket.once('close', () => this.#heard.delete(socket));
  }

  /** The device has proved itself. Says whether it still had its place. */
  prove(socket: WebSocket): boolean {
    this.#letSpeak.get(socket)?.();
    return this.#unproven.leave(socket);
  }

  /** It takes no place any more of those that may yet prove themselves. */
  refuse(socket: WebSocket, address: string): void {
    if (this.#unproven.leave(socket)) this.#refused.add(socket, address);
  }
}
