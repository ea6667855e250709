import { dropUndefined } from '../../common/columns.ts';
import type { Run } from '../../common/records/run.ts';
import type { PartRun, SplitGroup, SplitGroupView } from '../../common/records/split.ts';
import type { RunService } from '../turns/journal/run-service.ts';
import type { SplitStore } from './split-store.ts';

/** With one query for all their parts and one for all the parts' runs. */
export function splitViews(
  store: SplitStore,
  runs: Pick<RunService, 'listBySplit'>,
  groups: readonly SplitGroup[],
): SplitGroupView[] {
  if (groups.length === 0) return [];
  const parts = store.listSplits({ groupIds: groups.map(({ id }) => id) }).sort((a, b) => a.idx - b.idx);
  const runsOf = runs.listBySplit(parts.map(({ id }) => id));
  return groups.map((group) => {
    const own = parts.filter(({ groupId }) => groupId === group.id);
    const all = own.flatMap(({ id }) => runsOf.get(id) ?? []);
    const splits = own.map((part) => {
      const ofPart = runsOf.get(part.id) ?? [];
      const newest = ofPart.at(-1);
      return { ...part, ...(newest && { run: partRun(newest) }), runs: ofPart.length };
    });
    return dropUndefined({
      ...group,
      splits,
      costUsd: sumOf(all.map(({ costUsd }) => costUsd)),
      notionalUsd: sumOf(all.map(({ notionalUsd }) => notionalUsd)),
    });
  });
}

function partRun(run: Run): PartRun {
  const { id, model, effort, engine, status, costUsd, notionalUsd, costBasis, summary, error } = run;
  const { startedAt, endedAt, inputTokens, outputTokens } = run;
  return dropUndefined({
    id,
    model,
    effort,
    engine,
    status,
    costUsd,
    notionalUsd,
    costBasis,
    summary,
    error,
    startedAt,
    endedAt,
    inputTokens,
    outputTokens,
  });
}

/** Six decimals; nothing when there is nothing to add. */
function sumOf(amounts: readonly (number | undefined)[]): number | undefined {
  const known = amounts.filter((amount): amount is number => Number.isFinite(amount));
  return known.length > 0 ? Number(known.reduce((sum, amount) => sum + amount, 0).toFixed(6)) : undefined;
}
