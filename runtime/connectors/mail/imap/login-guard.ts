import { type Clock, systemClock } from '../../../../common/time/clock.ts';
import { refuseNotBuilt } from '../../../not-built.ts';
import { ReconnectNeeded } from '../../mcp/mcp-errors.ts';

/** Four refused logins: nothing more is tried, so that the provider does not lock the mailbox. */
export class LoginsSpent extends ReconnectNeeded {
  override readonly name = 'LoginsSpent';
}

/** One for each mailbox and its settings. Every login goes through it. */
export class ImapLoginGuard {
  constructor(readonly clock: Clock = systemClock) {}

  /** The refused login commands since the last success. */
  get refused(): number {
    return refuseNotBuilt('mail logins');
  }

  /** Lets a stopped guard try once more, at most every ten minutes. */
  grant(): void {
    refuseNotBuilt('mail logins');
  }
}
