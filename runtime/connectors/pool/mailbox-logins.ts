import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { errorText, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { cleanLine } from '../../../common/text/cut-text.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { Log } from '../../../machine/log/log.ts';
import { ReconnectNeeded } from '../../outside/reconnect-needed.ts';
import type { MailConnector } from '../../storage/connectors/connector.ts';
import type { MailLookup } from '../mail/discovery/lookup-mail-servers.ts';
import { LoginsSpent } from '../mail/imap/login-guard.ts';
import { McpAuthRequired, McpTransportError } from '../mcp/mcp-errors.ts';
import type { MailServers } from './build-target.ts';
import type { ConnectionSlots } from './connection-slots.ts';

interface MailboxLoginsOptions {
  slots: Pick<ConnectionSlots, 'use' | 'close' | 'retire'>;
  timers: Timers;
  log: Log;
  /** The mailbox, while it is connected. */
  connected(id: string): MailConnector | undefined;
  /** For a mailbox that could not be connected yet. */
  connect(id: string): void;
  isOpen(id: string): void;
  needsSignIn(id: string, reason: string, refusals: number): void;
  /** It could not be reached twice in a row. It is still tried. */
  isAway(id: string, error: Error): void;
  track(work: Promise<void>): void;
  lookup(address: string): Promise<MailLookup>;
}

interface Retry {
  tries: number;
  refusals: number;
  timer?: unknown;
}

const maxRefusals = 3;

/** Keeps connected mailboxes open, so that new mail is noticed, and comes back to those that could not be reached. */
export class MailboxLogins {
  readonly #retries = new Map<string, Retry>();
  readonly #servers = new Map<string, MailServers>();

  constructor(private readonly options: MailboxLoginsOptions) {}

  /** Opens a connected mailbox and leaves it open. */
  hold(id: string): void {
    this.#stopTimer(id);
    const connector = this.options.connected(id);
    if (connector) this.options.track(this.#open(connector));
  }

  /** Tries the mailbox again, later each time. */
  retry(id: string): void {
    const retry = this.#retryOf(id);
    retry.tries++;
    this.#tryAfter(id, retry, retry.tries);
  }

  /** A refused login is tried a few times: providers refuse for their own troubles too. */
  refused(id: string, error: unknown): void {
    const retry = this.#retryOf(id);
    const isSpent = error instanceof LoginsSpent;
    if (!this.options.connected(id) || (retry.timer !== undefined && !isSpent)) return;
    retry.refusals++;
    const { refusals } = retry;
    const needsPerson = isSpent || refusals > maxRefusals;
    this.options.log.warn(`mailbox login refused, ${needsPerson ? 'needs a sign-in' : 'trying again'}`, {
      appId: id,
      tries: refusals,
    });
    if (needsPerson) {
      this.forget(id);
      this.options.needsSignIn(id, cleanLine(errorText(error)), refusals);
    } else {
      this.#tryAfter(id, retry, refusals);
    }
  }

  /** The mailbox may still be open on another connection, which proves nothing any more. */
  watchRefused(id: string, error: unknown): void {
    this.options.slots.retire(id);
    this.refused(id, error);
  }

  watchLost(id: string): void {
    if (!this.options.connected(id)) return;
    this.#retryOf(id).tries++;
    this.options.slots.retire(id);
    this.hold(id);
  }

  forget(id: string): void {
    this.#stopTimer(id);
    this.#retries.delete(id);
  }

  stop(): void {
    for (const id of this.#retries.keys()) this.forget(id);
  }

  /** Those of the file, and for what it leaves out those found by the address, which are kept once found. */
  async serversOf({ mail: { address, imap, smtp } }: MailConnector): Promise<MailServers> {
    if (imap && smtp) return { imap, smtp };
    const found = this.#servers.get(address) ?? (await this.#lookup(address));
    this.#servers.set(address, found);
    return { ...found, imap: imap ?? found.imap, smtp: smtp ?? found.smtp };
  }

  async #lookup(address: string): Promise<MailServers> {
    const found = await this.options.lookup(address);
    return 'unsupported' in found ? throwBadRequest(cleanLine(found.unsupported)) : found;
  }

  async #open(connector: MailConnector): Promise<void> {
    const { slots, log, connected } = this.options;
    const { id } = connector;
    try {
      await slots.use(connector, async () => {});
      this.forget(id);
      if (connected(id) === connector) this.options.isOpen(id);
    } catch (error) {
      if (connected(id) !== connector) return;
      slots.close(id);
      if (error instanceof ReconnectNeeded || error instanceof McpAuthRequired) {
        this.refused(id, error);
        return;
      }
      log.warn('mailbox was not opened', { appId: id, error: error instanceof Error ? error.name : 'unknown' });
      if (!(error instanceof McpTransportError || error instanceof OstrelError)) return;
      this.retry(id);
      if (this.#retryOf(id).tries > 1) this.options.isAway(id, error);
    }
  }

  #retryOf(id: string): Retry {
    const retry = this.#retries.get(id) ?? { tries: 0, refusals: 0 };
    this.#retries.set(id, retry);
    return retry;
  }

  #tryAfter(id: string, retry: Retry, nth: number): void {
    this.#stopTimer(id);
    retry.timer = this.options.timers.set(
      () => {
        retry.timer = undefined;
        if (this.options.connected(id)) this.hold(id);
        else this.options.connect(id);
      },
      backoffDelay(nth, backoffTable.work),
    );
  }

  #stopTimer(id: string): void {
    const retry = this.#retries.get(id);
    this.options.timers.clear(retry?.timer);
    if (retry) retry.timer = undefined;
  }
}
