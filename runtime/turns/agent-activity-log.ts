import { refuseNotBuilt } from '../not-built.ts';
import type { Database } from '../storage/database.ts';
import type { Run, RunItem } from './run-service.ts';

/** One page of what an agent did, the oldest run first. `before` leads to the next older page. */
export function agentActivityLog(
  _db: Database,
  _agentId: string,
  _page: { before?: number },
): { runs: Run[]; items: RunItem[]; before?: number } {
  return refuseNotBuilt('agentActivityLog');
}
