import type { Services } from '../services.ts';
import { splitWorktrees } from './git/worktrees/split-worktrees.ts';
import { SplitService } from './split-service.ts';

export function buildSplits(services: Services): SplitService {
  const splits = new SplitService(services, splitWorktrees);
  splits.start();
  return splits;
}
