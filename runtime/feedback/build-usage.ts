import { notBuilt } from '../not-built.ts';
import type { Services } from '../services.ts';
import type { UsageCounter } from './usage-counter.ts';

export function buildUsage(_services: Services): UsageCounter {
  return notBuilt('usage');
}
