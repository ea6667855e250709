import { SerialQueue } from '../../../../common/serial-queue.ts';
import { type Clock, systemClock } from '../../../../common/time/clock.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { clockTime } from '../../../../common/time/format-time.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { ReconnectNeeded } from '../../../outside/reconnect-needed.ts';
import type { MailLogin } from '../mail-server.ts';
import type { MailTarget } from '../mail-target.ts';
import type { ImapConnection } from './imap-connection.ts';
import { type LoginMethod, logIn } from './log-in.ts';

const maxRefused = 4;
const grantEveryMs = 10 * minuteMs;

/** So many logins were refused that the provider could lock the mailbox: nothing more is tried. */
export class LoginsSpent extends ReconnectNeeded {
  override readonly name = 'LoginsSpent';
}

/** One for each mailbox and its settings. Every login goes through it, one after another. */
export class ImapLoginGuard {
  readonly #queue = new SerialQueue();
  /** Refused commands since the last success; one attempt may send two. */
  #failed = 0;
  #refusals = 0;
  #worked?: LoginMethod;
  #reason = '';
  #granted = Number.NEGATIVE_INFINITY;
  /** A digest of the login that was refused. */
  #wrong = '';

  constructor(private readonly clock: Clock = systemClock) {}

  get refused(): number {
    return this.#failed;
  }

  login(connection: ImapConnection, credentials: () => Promise<MailLogin>): Promise<void> {
    return this.#queue.run(async () => {
      const login = await credentials();
      const digest = sha256Hex(JSON.stringify(login));
      // The person has corrected it.
      if (digest !== this.#wrong) this.#forget();
      if (this.#failed >= maxRefused) throw this.#spent();
      try {
        this.#worked = await logIn(connection, login, {
          method: this.#worked,
          fallback: !this.#worked && this.#refusals === 0 && maxRefused - this.#failed >= 2,
          onRefused: () => this.#failed++,
        });
        this.#forget();
      } catch (error) {
        if (!(error instanceof ReconnectNeeded)) throw error;
        this.#wrong = digest;
        this.#refusals++;
        this.#reason = error.message;
        throw this.#failed >= maxRefused ? this.#spent() : error;
      }
    });
  }

  /** Lets a stopped guard try once more, at most every ten minutes. */
  grant(): void {
    const now = this.clock.now();
    if (this.#failed < maxRefused || now - this.#granted < grantEveryMs) return;
    this.#granted = now;
    this.#failed = maxRefused - 1;
  }

  #forget(): void {
    this.#failed = 0;
    this.#refusals = 0;
  }

  #spent(): LoginsSpent {
    const reason = this.#reason.replace(/[. ]+$/, '') || 'The mail server refused the login';
    const next = this.#granted + grantEveryMs;
    const from = next > this.clock.now() ? ` from ${clockTime(next, undefined)}` : '';
    return new LoginsSpent(
      `${reason}. Tamsel stopped after ${maxRefused} refused logins so the provider does not lock the mailbox; connecting again tries once more${from}.`,
    );
  }
}

export function imapLogin(connection: ImapConnection, target: MailTarget): Promise<void> {
  return (target.series ?? new ImapLoginGuard()).login(connection, () => target.login());
}
