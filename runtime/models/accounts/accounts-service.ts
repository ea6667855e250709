import type { EngineKind } from '../../../common/models/providers.ts';
import type { Account, AccountHold, UsageLimits } from '../../../common/records/account.ts';

/** What the runtime needs of the model accounts so far. The service is not built yet. */
export interface AccountsService {
  list(): Account[];
  get(id: string): Account | undefined;
  candidates(engine: EngineKind | 'fake', model?: string): Account[];
  apiKey(id: string): Promise<string | undefined>;
  checkNow(id: string): Promise<void>;
  markLimited(id: string, until: number, reading?: UsageLimits): void;
  markUnavailable(id: string, state: 'needs_login' | 'error' | 'unreachable'): boolean;
  setHold(id: string, hold?: AccountHold): boolean;
  updateLimits(id: string, reading: UsageLimits): void;
}
