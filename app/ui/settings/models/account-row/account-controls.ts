import type { Account } from '../../../../../common/records/account.ts';
import type { RunAction } from '../../../controls/hooks/use-busy-action.ts';

/** The parts of an account's row share one busy flag. */
export interface AccountControls {
  account: Account;
  disabled: boolean;
  run: RunAction;
}
