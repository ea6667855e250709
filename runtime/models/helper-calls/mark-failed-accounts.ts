import { attempt } from '../../../common/attempt.ts';
import type { Account } from '../../../common/records/account.ts';
import type { EngineResult } from '../../engines/contract/engine-request.ts';
import type { Services } from '../../services.ts';
import { keyTwins } from '../accounts/keys/key-twins.ts';
import { accountErrorKind } from '../accounts/marks/account-error-kind.ts';
import { markAccountAfterError } from '../accounts/marks/mark-account-after-error.ts';
import type { RunnerOptions } from './book-helper-call.ts';

/** Where a helper call failed for its account: marks that and its key twins, and gives their ids. */
export function markFailedAccounts(
  services: Services,
  { neverCools }: Pick<RunnerOptions, 'neverCools'>,
  account: Account,
  model: string,
  result: EngineResult,
): string[] {
  // With its new key, the same account may answer.
  const kind = result.error?.details?.newKey ? undefined : accountErrorKind(result);
  const failed = kind ? [account, ...keyTwins(services, account)] : [];
  // A limit, an overload or a refused key may concern the small model alone. These concern every model.
  const needsThePerson = kind === 'billing' || kind === 'missing' || (kind === 'signed_out' && account.auth === 'cli');
  if (needsThePerson || !neverCools)
    for (const one of failed) attempt(() => markAccountAfterError(services, one, model, result));
  return failed.map(({ id }) => id);
}
