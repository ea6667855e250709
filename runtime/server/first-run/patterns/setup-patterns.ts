import { join } from 'node:path';
import type { Services } from '../../../services.ts';
import { PatternStore } from './pattern-store.ts';
import { patternTools } from './pattern-tools.ts';

export function setupPatterns(services: Services): PatternStore {
  const patterns = new PatternStore(services, join(services.paths.resources, 'patterns'));
  for (const tool of patternTools(patterns)) services.tools.register(tool);
  return patterns;
}
