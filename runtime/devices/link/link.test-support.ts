import { newKeyPair, rawPublicKey, signData } from '../../storage/devices/keys.ts';
import type { LinkSigner } from './handshake.ts';
import type { LinkWire } from './link-wire.ts';
import { acceptLink, dialLink } from './open-link.ts';

type Frame = string | Uint8Array;
type Tamper = (frame: Frame, index: number) => Frame[];

export interface TestWire extends LinkWire {
  /** What this end was given to send, in order. */
  sent: Frame[];
  closedWith?: [number?, string?];
  /** It carries one frame in each round of the event loop, and none while the other end is paused. */
  isSlow: boolean;
}

/** Two ends of one wire. `tamper` may change, repeat or drop what the first end sends. */
export function wirePair(tamper: Tamper = (frame) => [frame]): [TestWire, TestWire] {
  const [first, second] = [new WireEnd(tamper), new WireEnd((frame) => [frame])];
  [first.other, second.other] = [second, first];
  return [first, second];
}

class WireEnd implements TestWire {
  other?: WireEnd;
  sent: Frame[] = [];
  closedWith?: [number?, string?];
  isSlow = false;
  isPaused = false;
  #onItsWay: (() => void)[] = [];
  private readonly messageListeners: Parameters<LinkWire['onMessage']>[0][] = [];
  private readonly closeListeners: Parameters<LinkWire['onClose']>[0][] = [];

  constructor(private readonly tamper: Tamper) {}

  send(frame: Frame, left?: () => void): void {
    for (const each of this.tamper(frame, this.sent.push(frame) - 1)) {
      const bytes = typeof each === 'string' ? Buffer.from(each) : each;
      const arrive = () => {
        for (const listener of this.other?.messageListeners ?? []) listener(bytes, typeof each === 'string');
        left?.();
      };
      if (!this.isSlow) setImmediate(arrive);
      else if (this.#onItsWay.push(arrive) === 1) setImmediate(() => this.#carry());
    }
  }

  pause(): void {
    this.isPaused = true;
  }

  resume(): void {
    this.isPaused = false;
  }

  #carry(): void {
    if (!this.other?.isPaused) this.#onItsWay.shift()?.();
    if (this.#onItsWay.length > 0) setImmediate(() => this.#carry());
  }

  close(code?: number, reason?: string): void {
    this.closedWith ??= [code, reason];
    setImmediate(() => {
      for (const listener of this.other?.closeListeners ?? []) listener(code ?? 1005, reason);
    });
  }

  onMessage(listener: Parameters<LinkWire['onMessage']>[0]): void {
    this.messageListeners.push(listener);
  }

  onClose(listener: Parameters<LinkWire['onClose']>[0]): void {
    this.closeListeners.push(listener);
  }
}

export function testDevice(deviceId: string): LinkSigner {
  const { privateKey, publicKey } = newKeyPair();
  return { deviceId, publicKey: rawPublicKey(publicKey), sign: (data) => signData(privateKey, data), app: '1.2.3' };
}

export async function linked(dialler = testDevice('dev_a'), listener = testDevice('dev_b')) {
  const [from, to] = wirePair();
  const [a, b] = await Promise.all([
    dialLink(from, dialler, { expect: () => listener.deviceId }),
    acceptLink(to, listener, { trust: () => ({ deviceId: dialler.deviceId }) }),
  ]);
  return { a, b, wires: [from, to] as const };
}
