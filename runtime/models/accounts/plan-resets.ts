import { randomUUID } from 'node:crypto';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { ResetOutcome } from '../../../common/records/account.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { engineOf } from './account-engine.ts';
import type { AccountsService } from './accounts-service.ts';

const outcomes: readonly ResetOutcome[] = ['reset', 'nothingToReset', 'noCredit', 'alreadyRedeemed'];

const unconfirmedText = 'Codex did not confirm the reset. Try again – this attempt is never used twice.';
const unknownAnswerText =
  'Codex answered the reset in a way Tamsel does not know. Check the limits before trying again.';

/** Redeems the banked resets of a ChatGPT plan. An attempt without an answer keeps its key, so no retry spends twice. */
export class PlanResets {
  readonly #open = new Map<string, { key: string; creditId?: string; sends: number }>();

  constructor(private readonly accounts: AccountsService) {}

  async use(id: string, creditId?: string): Promise<ResetOutcome> {
    const { services } = this.accounts;
    const account = this.accounts.require(id);
    if (account.provider !== 'codex' || account.auth !== 'cli') throwBadRequest('Only a ChatGPT plan has resets.');
    if (!account.enabled) throwBadRequest('Turn this account on first.');
    const engine = engineOf(services, 'codex');
    if (!engine?.consumeReset) throw new OstrelError('unavailable', 'Codex is not available.');

    const attempt = this.#open.get(id) ?? { key: randomUUID(), creditId, sends: 0 };
    this.#open.set(id, attempt);
    attempt.sends++;
    const close = () => this.#open.get(id) === attempt && this.#open.delete(id);
    const answer = await engine.consumeReset(account, attempt.key, attempt.creditId).catch((error: unknown) => {
      const neverSent = error instanceof OstrelError && error.code === 'unavailable';
      if (!neverSent) throw new OstrelError('unknown_effect', unconfirmedText, { cause: error });
      // Any other send of this key may have arrived.
      if (--attempt.sends === 0) close();
      throw error;
    });
    close();
    await guardedAsync(services.log, 'account check failed', () => this.accounts.checkNow(id), { account: id });
    const outcome = outcomes.find((known) => known === answer);
    if (!outcome) throw new OstrelError('internal', unknownAnswerText);
    return outcome;
  }

  forget(id: string): void {
    this.#open.delete(id);
  }
}
