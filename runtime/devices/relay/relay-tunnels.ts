import type { JsonObject } from '../../../common/json.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { Log } from '../../../machine/log/log.ts';
import type { LinkCipher } from './relay-box.ts';
import type { RelayConnection } from './relay-connection.ts';
import { RelayTunnel, tunnelIdBytes } from './relay-tunnel.ts';

const maxBufferedBytes = 16 * 1024 * 1024;
const maxInbound = 32;
/** Of devices that have only the company's key to show, and could be any number. */
const maxInboundUnknown = 8;
const maxInboundOfOne = 2;
const maxCodeChars = 20;

interface Parts {
  connection: Pick<RelayConnection, 'send' | 'bufferedBytes'>;
  log: Log;
  clock: Clock;
  changed(): void;
}

interface Kept {
  tunnel: RelayTunnel;
  queue: TunnelQueue;
  madeAt: number;
}

/**
 * What one tunnel sends. The server says how much of it may be on its way: whoever reads slowly at the other end keeps
 * only this tunnel waiting, and nothing else that goes through the connection.
 */
class TunnelQueue {
  waitingBytes = 0;
  readonly #waiting = new Set<Frame>();
  #onWay = 0;

  constructor(
    private readonly room: number,
    private readonly post: (frame: Uint8Array, left?: () => void) => void,
  ) {}

  send(bytes: Uint8Array, left?: () => void): void {
    this.#waiting.add({ bytes, left });
    this.waitingBytes += bytes.length;
    this.#flush();
  }

  /** The server has passed on so much. */
  passed(bytes: number): void {
    this.#onWay = Math.max(0, this.#onWay - bytes);
    this.#flush();
  }

  clear(): void {
    this.#waiting.clear();
    this.waitingBytes = 0;
  }

  #flush(): void {
    for (const frame of this.#waiting) {
      if (this.#onWay >= this.room) return;
      this.#waiting.delete(frame);
      this.waitingBytes -= frame.bytes.length;
      this.#onWay += frame.bytes.length;
      this.post(frame.bytes, frame.left);
    }
  }
}

interface Frame {
  bytes: Uint8Array;
  left?(): void;
}

interface NewTunnel {
  id: number;
  fingerprint: string;
  cipher: LinkCipher;
}

/** The tunnels that share one connection. */
export class RelayTunnels {
  /** What each may have on its way. An older server says nothing of it. */
  room = Number.POSITIVE_INFINITY;
  readonly #tunnels = new Map<number, Kept>();
  readonly #inbound = new Set<RelayTunnel>();

  constructor(private readonly parts: Parts) {}

  all(): RelayTunnel[] {
    return Array.from(this.#tunnels.values(), ({ tunnel }) => tunnel);
  }

  /** Whether the device may open one more tunnel to this PC. */
  hasRoomFor(fingerprint: string, isKnown: (fingerprint: string) => boolean): boolean {
    const known = isKnown(fingerprint);
    const alike = [...this.#inbound].filter((tunnel) => isKnown(tunnel.fingerprint) === known);
    const ofOne = alike.filter((tunnel) => tunnel.fingerprint === fingerprint);
    return alike.length < (known ? maxInbound : maxInboundUnknown) && ofOne.length < maxInboundOfOne;
  }

  add({ id, fingerprint, cipher }: NewTunnel, isInbound = false): RelayTunnel {
    const { connection, clock, changed } = this.parts;
    const madeAt = clock.now();
    const queue = new TunnelQueue(this.room, (frame, left) => connection.send(frame, left));
    const link = {
      send: (frame: Uint8Array, left?: () => void) => {
        const buffered = connection.bufferedBytes + queue.waitingBytes;
        if (buffered > maxBufferedBytes) this.#choked(tunnel, { buffered, ms: clock.now() - madeAt });
        else queue.send(frame, left);
      },
      close: () => connection.send(JSON.stringify({ t: 'close', tid: id })),
    };
    const tunnel = new RelayTunnel({ id, fingerprint, cipher, link });
    this.#tunnels.get(id)?.tunnel.ended();
    this.#tunnels.set(id, { tunnel, queue, madeAt });
    if (isInbound) this.#inbound.add(tunnel);
    tunnel.onClose(() => {
      queue.clear();
      this.#inbound.delete(tunnel);
      if (this.#tunnels.get(id)?.tunnel === tunnel) this.#tunnels.delete(id);
      changed();
    });
    changed();
    return tunnel;
  }

  receive(frame: Buffer): void {
    if (frame.length >= tunnelIdBytes) this.#tunnels.get(frame.readUInt32BE())?.tunnel.receive(frame);
  }

  /** The server has passed on what one of them sent. */
  passed({ tid, bytes }: JsonObject): void {
    if (Number(bytes) > 0) this.#tunnels.get(Number(tid))?.queue.passed(Number(bytes));
  }

  /** The server has ended one. */
  closed({ tid, code }: JsonObject): void {
    const { tunnel, madeAt } = this.#tunnels.get(Number(tid)) ?? {};
    if (!tunnel || madeAt === undefined) return;
    const { log, clock } = this.parts;
    const ms = clock.now() - madeAt;
    log.info('relay tunnel ended by the server side', { code: String(code).slice(0, maxCodeChars), ms });
    tunnel.ended(code === 'quota' ? { error: 'relay daily limit' } : undefined);
  }

  #choked(tunnel: RelayTunnel, facts: { buffered: number; ms: number }): void {
    this.parts.log.warn('relay send buffer full; tunnel closed', facts);
    tunnel.close();
  }
}
