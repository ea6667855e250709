import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';

const lifetimeMs = 10 * minuteMs;
const signers = new WeakMap<Services, SandboxSigner>();

export function sandboxSignerOf(services: Services): SandboxSigner {
  const signer = signers.get(services) ?? new SandboxSigner(services.clock);
  signers.set(services, signer);
  return signer;
}

/** A frame cannot send a token, so its address is the proof. The key lives in memory: a restart ends every address. */
class SandboxSigner {
  readonly #key = randomBytes(32);

  constructor(private readonly clock: Clock) {}

  mint(messageId: string, blockIndex: number): { url: string; expiresAt: number } {
    const expiresAt = Math.floor(this.clock.now()) + lifetimeMs;
    const [m, i, e] = [messageId, String(blockIndex), String(expiresAt)];
    const t = this.#mac(m, i, e).toString('base64url');
    return { url: `/sandbox/app?${new URLSearchParams({ m, i, e, t })}`, expiresAt };
  }

  verify(m: string, i: string, e: string, t: string): boolean {
    if (!/^\d{1,15}$/.test(e) || !/^[\w-]{43}$/.test(t) || Number(e) <= this.clock.now()) return false;
    return timingSafeEqual(Buffer.from(t, 'base64url'), this.#mac(m, i, e));
  }

  #mac(m: string, i: string, e: string): Buffer {
    return createHmac('sha256', this.#key).update(`${m}:${i}:${e}`).digest();
  }
}
