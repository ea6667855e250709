import type { Timers } from '../../../common/time/timers.ts';
import type { Packed } from '../../devices/link/link-channel.ts';
import { messageFrom } from '../../devices/link/message-bytes.ts';
import type { PeerHandler } from '../../devices/link/peer-method-roles.ts';
import { PeerRpc, type RpcChannel } from '../../devices/link/peer-rpc.ts';
import { manyValues } from '../../net/incoming/json-values.ts';

/** Where a link ends: a PC, with what it answers. */
interface End {
  id: string;
  timers: Timers;
  handlerOf(method: string, caller: string): PeerHandler | undefined;
}

/** A link between two PCs of one process, with calls that go and fail as on a real one. */
export class PlayedLink {
  /** It breaks with this message, which is lost, be it a question or an answer. */
  breaksIn?: { messages: number; broken(): void };
  #isSilent = false;
  readonly #ends: Record<string, { channel: PlayedChannel; calls: PeerRpc }>;

  constructor(a: End, b: End) {
    const end = (at: End, peer: End) => {
      const channel = new PlayedChannel({ id: peer.id }, (message) => this.#carry(message, peer.id));
      return { channel, calls: new PeerRpc(channel, (method) => at.handlerOf(method, peer.id), { timers: at.timers }) };
    };
    this.#ends = { [a.id]: end(a, b), [b.id]: end(b, a) };
  }

  call(from: string, ...call: Parameters<PeerRpc['call']>): Promise<unknown> | undefined {
    return this.#ends[from]?.calls.call(...call);
  }

  /** Nothing comes through any more, which neither PC knows yet. */
  silence(): void {
    this.#isSilent = true;
  }

  /** That PC sees that the link is gone: what waits there for an answer fails. */
  endAt(id: string): void {
    this.#ends[id]?.channel.close();
  }

  #carry(message: Uint8Array, to: string): void {
    if (this.breaksIn && --this.breaksIn.messages <= 0) this.breaksIn.broken();
    if (!this.#isSilent) this.#ends[to]?.channel.receive(message);
  }
}

class PlayedChannel implements RpcChannel {
  closed = false;
  readonly hasRoom = true;
  readonly #onMessage: Parameters<RpcChannel['onMessage']>[0][] = [];
  readonly #onClose: (() => void)[] = [];

  constructor(
    readonly peer: { id: string },
    private readonly carry: (message: Uint8Array) => void,
  ) {}

  post({ parts }: Packed, left?: () => void): void {
    if (this.closed) throw new Error('Channel closed');
    this.carry(Buffer.concat(parts));
    left?.();
  }

  pause(): void {}

  resume(): void {}

  receive(plain: Uint8Array): void {
    for (const listener of this.#onMessage)
      listener(
        messageFrom(plain, () => manyValues),
        plain,
      );
  }

  onMessage(listener: Parameters<RpcChannel['onMessage']>[0]): void {
    this.#onMessage.push(listener);
  }

  onClose(listener: () => void): void {
    this.#onClose.push(listener);
  }

  close(): void {
    if (this.closed) return;
    this.closed = true;
    for (const listener of this.#onClose) listener();
  }
}
