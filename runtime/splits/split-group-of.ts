import { keepNewest } from '../../common/keep-newest.ts';
import { ifBuilt } from '../not-built.ts';
import type { SplitGroup, SplitService } from './split-service.ts';

const maxCached = 2000;
const caches = new WeakMap<SplitService, Map<string, SplitGroup>>();

/** The chat and task of a split. Cached, because they never change and every activity event asks for them. */
export function splitGroupOf(splits: SplitService, splitId: string): SplitGroup | undefined {
  const cache = caches.get(splits) ?? new Map<string, SplitGroup>();
  const group = cache.get(splitId) ?? lookUp(splits, splitId);
  if (!group) return undefined;
  caches.set(splits, cache.set(splitId, group));
  keepNewest(cache, maxCached);
  return group;
}

function lookUp(splits: SplitService, splitId: string): SplitGroup | undefined {
  try {
    const group = ifBuilt(splits)?.get(splitId)?.group;
    return group && { parentRunId: group.parentRunId, conversationId: group.conversationId, taskId: group.taskId };
  } catch {
    return undefined;
  }
}
