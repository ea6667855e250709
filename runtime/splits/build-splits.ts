import { notBuilt } from '../not-built.ts';
import type { Services } from '../services.ts';
import { SplitService } from './split-service.ts';

export function buildSplits(services: Services): SplitService {
  const splits = new SplitService(services, notBuilt('worktrees'));
  splits.start();
  return splits;
}
