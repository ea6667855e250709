import { effect } from '@preact/signals';
import type { Account } from '../../../../../common/records/account.ts';
import { findAccount } from './account-actions.ts';

/**
 * Waits until `decide` gives something for the account; it may read further signals. Gives nothing when the account
 * leaves the list after it was seen there, or when the wait is called off.
 */
export function watchAccount<Outcome>(
  id: string,
  decide: (account: Account | undefined) => Outcome | undefined,
  calledOff?: AbortSignal,
): Promise<Outcome | undefined> {
  let stop = () => {};
  let seen = false;
  return new Promise<Outcome | undefined>((resolve) => {
    calledOff?.addEventListener('abort', () => resolve(undefined));
    stop = effect(() => {
      const account = findAccount(id);
      const outcome = decide(account);
      if (outcome !== undefined || (seen && !account)) resolve(outcome);
      seen ||= account !== undefined;
    });
  }).finally(() => stop());
}
