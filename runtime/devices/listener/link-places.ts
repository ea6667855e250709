import type { Duplex } from 'node:stream';
import { WebSocket } from 'ws';
import { countAsKnown } from '../../net/incoming/bounded-server.ts';
import { GuestPlaces } from '../../net/incoming/guest-places.ts';

/** Of those that have said who they are and not proved it. */
const unproven = { each: 8, all: 16 };
const maxFirstWord = 16 * 1024;

/**
 * The sockets on which other devices link. Each is one of the server's idle connections until it has said its first word,
 * which is short: whoever opens one after another and stays silent takes none of the few places where more may be said.
 */
export class LinkPlaces {
  readonly #heard = new Set<WebSocket>();
  readonly #unproven = new GuestPlaces<WebSocket>(unproven, (socket) => socket.terminate());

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
      if (bytes > maxFirstWord) socket.terminate();
    };
    connection.on('data', count);
    socket.once('message', () => {
      connection.off('data', count);
      countAsKnown(connection);
      this.#heard.add(socket);
      this.#unproven.add(socket, address);
    });
    socket.once('close', () => this.#heard.delete(socket));
  }

  /** The device has proved itself. Says whether it still had its place. */
  prove(socket: WebSocket): boolean {
    return this.#unproven.leave(socket);
  }
}
