import { refuseNotBuilt } from '../not-built.ts';
import type { Account } from './account.ts';

export interface CheckedAccount extends Account {
  email?: string;
  enabled: boolean;
  state: 'ok' | 'unknown' | 'cooling' | 'needs_login' | 'error' | 'unreachable' | 'disabled';
  /** What the last check said. */
  checkMessage?: string;
}

/** What the runtime needs of the model accounts so far. The service is not built yet. */
export interface AccountsService {
  list(): CheckedAccount[];
}

/** Why an account takes no turns for now, such as "at its limit until 14:00". */
export function accountHoldText(_account: CheckedAccount, _now: number, _zone: string): string | undefined {
  return refuseNotBuilt('accountHoldText');
}
