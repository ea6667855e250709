import type { Run, RunItem } from '../../../common/records/run.ts';
import type { Database } from '../../storage/database.ts';
import type { OnThisPc } from '../../storage/on-this-pc.ts';
import { RunItemStore } from '../../storage/runs/run-item-store.ts';
import { RunStore } from './run-store.ts';

interface LogPage {
  /** A time, or a run's id. */
  before?: number | string;
  maxRuns?: number;
  maxItems?: number;
  /** Without the runs of split parts. */
  topLevel?: boolean;
}

/** One page of what an agent did, the oldest run first. `earlier`: there are older ones. */
export function agentActivityLog(
  db: Database,
  agentId: string,
  { before, maxRuns = 15, maxItems = 400, topLevel = true }: LogPage,
): OnThisPc<{ runs: Run[]; items: RunItem[]; earlier: boolean }> {
  const newest = new RunStore(db).listByAgent(agentId, maxRuns + 1, { topLevel, before });
  const itemStore = new RunItemStore(db);
  const runs: Run[] = [];
  let items: RunItem[] = [];
  for (const run of newest.slice(0, maxRuns)) {
    if (runs.length > 0 && items.length + itemStore.count(run.id) > maxItems) break;
    runs.unshift(run);
    items = itemStore.ofRun(run.id).concat(items);
  }
  return { onThisPc: { runs, items, earlier: runs.length < newest.length } };
}
