import type { Clock } from '../../../common/time/clock.ts';
import type { MailConnector } from '../../storage/connectors/connector.ts';
import { ImapLoginGuard } from '../mail/imap/login-guard.ts';

/** One guard for each mailbox. An edited entry may have the right password now, and starts with a new one. */
export class LoginGuards {
  readonly #guards = new Map<string, { fingerprint: string; guard: ImapLoginGuard }>();

  constructor(private readonly clock: Clock) {}

  of({ id, fingerprint }: MailConnector): ImapLoginGuard {
    const kept = this.#guards.get(id);
    if (kept?.fingerprint === fingerprint) return kept.guard;
    const guard = new ImapLoginGuard(this.clock);
    this.#guards.set(id, { fingerprint, guard });
    return guard;
  }
}
