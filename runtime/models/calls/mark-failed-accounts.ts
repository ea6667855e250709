import { attempt } from '../../../common/attempt.ts';
import type { Account } from '../../../common/records/account.ts';
import type { EngineResult } from '../../engines/contract/engine-request.ts';
import type { Services } from '../../services.ts';
import { keyTwins } from '../accounts/keys/key-twins.ts';
import { accountErrorKind } from '../accounts/marks/account-error-kind.ts';
import { markAccountAfterError } from '../accounts/marks/mark-account-after-error.ts';

/** Where a helper call failed for its account: marks that and its key twins, and gives their ids. */
export function markFailedAccounts(
  services: Services,
  account: Account,
  model: string,
  result: EngineResult,
): string[] {
  const failed = accountErrorKind(result) ? [account, ...keyTwins(services, account)] : [];
  for (const one of failed) attempt(() => markAccountAfterError(services, one, model, result));
  return failed.map(({ id }) => id);
}
