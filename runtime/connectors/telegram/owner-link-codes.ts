import { randomInt, timingSafeEqual } from 'node:crypto';
import type { BridgeLinkCode } from '../../../common/records/bridge.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs } from '../../../common/time/durations.ts';

/** Without letters and digits that look alike. */
const symbols = 'ABCDEFGHJKMNPQRSTUVWXYZ23456789';
const codeLength = 8;
const lifeMs = 10 * minuteMs;
const command = /^\/link(?:@\w+)?(?:\s|$)/i;

/** The codes by which the person shows which Telegram account is theirs. A bridge has one at most, in memory only. */
export class OwnerLinkCodes {
  readonly #codes = new Map<string, BridgeLinkCode>();

  constructor(private readonly clock: Clock) {}

  issue(bridgeId: string): BridgeLinkCode {
    const code = Array.from({ length: codeLength }, () => symbols[randomInt(symbols.length)]).join('');
    const issued = { bridgeId, code, expiresAt: this.clock.now() + lifeMs };
    this.#codes.set(bridgeId, issued);
    return issued;
  }

  withdraw(bridgeId: string): void {
    this.#codes.delete(bridgeId);
  }

  clear(): void {
    this.#codes.clear();
  }

  /** The bridge whose code the message brings. The code is used up. */
  take(text: string, bridgeIds: readonly string[]): string | undefined {
    const given = text.replace(command, '').replace(/[\s-]/g, '').toUpperCase();
    const now = this.clock.now();
    const matching = bridgeIds.find((id) => {
      const issued = this.#codes.get(id);
      if (issued && issued.expiresAt <= now) this.withdraw(id);
      return issued && issued.expiresAt > now && isSame(given, issued.code);
    });
    if (matching) this.withdraw(matching);
    return matching;
  }
}

/** Such a message is for the bridge alone, and never reaches a chat. */
export function isLinkCommand(text: string): boolean {
  return command.test(text);
}

function isSame(given: string, code: string): boolean {
  const [ours, theirs] = [Buffer.from(code), Buffer.from(given)];
  return ours.length === theirs.length && timingSafeEqual(ours, theirs);
}
