import type { WindowItem } from './window-item.ts';

export const oldestWorkReason = 'the oldest work, to fit the model window';

/** The ids of the oldest work that frees `need` tokens. None when even all of it would not: hiding would gain nothing. */
export function oldestToHide(
  oldestFirst: readonly (Pick<WindowItem, 'itemId' | 'kind' | 'nested' | 'runId'> & { tokens: number })[],
  need: number,
  { pinned, newestRun }: { pinned: ReadonlySet<string>; newestRun?: string },
): string[] {
  const ids: string[] = [];
  let freed = 0;
  for (const { itemId, kind, nested, runId, tokens } of oldestFirst) {
    if (freed >= need) break;
    if (kind === 'message' || nested || pinned.has(itemId) || (runId && runId === newestRun) || tokens <= 0) continue;
    ids.push(itemId);
    freed += tokens;
  }
  return freed >= need ? ids : [];
}
