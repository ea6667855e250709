import { notBuilt } from '../not-built.ts';
import type { Services } from '../services.ts';
import type { SplitService } from './split-service.ts';

export function buildSplits(_services: Services): SplitService {
  return notBuilt('splits');
}
