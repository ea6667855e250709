import { isPaidUseOffError } from '../../../../common/models/accounts/paid-use.ts';
import { isLocalAccount } from '../../../../common/models/providers.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { EngineResult } from '../../../engines/contract/engine-request.ts';
import { withoutServersWords } from '../../http/error-from-response.ts';

export type AccountErrorKind = 'limit' | 'overload' | 'billing' | 'signed_out' | 'missing';

export type StoppedRun = Pick<EngineResult, 'stop' | 'error'>;

/** Nothing when the failure is not about the account. The engines word their messages to be read here. */
export function accountErrorKind({ stop, error }: StoppedRun): AccountErrorKind | undefined {
  if (stop === 'limit' || (stop === 'error' && error?.code === 'rate_limited')) return 'limit';
  if (stop !== 'error' || error?.code !== 'unavailable') return undefined;
  if (isPaidUseOffError(error)) return 'overload';
  if (error.details?.billing === true) return 'billing';
  const message = withoutServersWords(error);
  if (/not signed in|not logged in|sign in|api key/i.test(message)) return 'signed_out';
  return /is not installed\.?$/.test(message) ? 'missing' : 'overload';
}

/** Lets a time-out and a server's bare failure fail over. Marked `local`, they never cool the account. */
export function localizeRunError<Run extends StoppedRun>(run: Run, account: Account): Run {
  const { error } = run;
  if (run.stop !== 'error' || !error || error.details?.setup) return run;
  const bare = error.code === 'internal' && /^The model request failed \(HTTP 5\d\d\)\./.test(error.message);
  if (error.code !== 'timeout' && !bare) return run;
  if (bare && !isLocalAccount(account)) return { ...run, error: { ...error, code: 'unavailable' } };
  const details = { ...error.details, local: true, ...(!bare && { timedOut: true }) };
  return { ...run, error: { ...error, code: 'unavailable', details } };
}
