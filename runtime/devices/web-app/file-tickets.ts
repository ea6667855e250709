import { createHmac, randomBytes } from 'node:crypto';
import type { Clock } from '../../../common/time/clock.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { toBase64Url } from '../../../machine/encodings.ts';
import { tokensEqual } from '../../net/incoming/bearer-token.ts';
import { ProvenKey } from '../../storage/devices/token-rows.ts';

/** For that long a browser gets the same ticket, so that it finds the pictures that it has kept. */
const sameForMs = 12 * hourMs;

/**
 * A picture or a player can send nothing but an address, which ends up in lists and logs. So it holds a ticket in the
 * place of what signs the browser in: it reads files alone, for a day at most, and only from the runtime that issued it.
 */
export class FileTickets {
  readonly #secret = randomBytes(32);

  constructor(private readonly clock: Clock) {}

  issue(key: ProvenKey): string {
    return this.#ticket(key.text, Math.floor(this.clock.now() / sameForMs) + 2);
  }

  holder(ticket: string): ProvenKey | undefined {
    const [key = '', period = ''] = ticket.split('.');
    const isLive = Number(period) * sameForMs > this.clock.now();
    return isLive && tokensEqual(ticket, this.#ticket(key, Number(period))) ? new ProvenKey(key) : undefined;
  }

  #ticket(key: string, period: number): string {
    const said = `${key}.${period}`;
    return `${said}.${toBase64Url(createHmac('sha256', this.#secret).update(said).digest())}`;
  }
}
