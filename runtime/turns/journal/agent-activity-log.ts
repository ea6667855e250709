import type { Run, RunItem } from '../../../common/records/run.ts';
import type { Database } from '../../storage/database.ts';
import { RunItemStore } from './run-item-store.ts';
import { RunStore } from './run-store.ts';

interface LogPage {
  before?: number;
  maxRuns?: number;
  maxItems?: number;
  /** Without the runs of split parts. */
  topLevel?: boolean;
}

/** One page of what an agent did, the oldest run first. `before` leads to the next older page. */
export function agentActivityLog(
  db: Database,
  agentId: string,
  { before, maxRuns = 15, maxItems = 400, topLevel = true }: LogPage,
): { runs: Run[]; items: RunItem[]; before?: number } {
  const newest = new RunStore(db).listByAgent(agentId, maxRuns + 1, { topLevel, before });
  const itemStore = new RunItemStore(db);
  const runs: Run[] = [];
  let items: RunItem[] = [];
  for (const run of newest.slice(0, maxRuns)) {
    const own = itemStore.ofRun(run.id);
    if (runs.length > 0 && items.length + own.length > maxItems) break;
    runs.unshift(run);
    items = own.concat(items);
  }
  return runs.length < newest.length ? { runs, items, before: runs[0]?.startedAt } : { runs, items };
}
