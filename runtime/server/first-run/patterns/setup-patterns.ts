import { join } from 'node:path';
import { ifBuilt } from '../../../not-built.ts';
import type { Services } from '../../services.ts';
import { PatternStore } from './pattern-store.ts';
import { patternTools } from './pattern-tools.ts';

export function setupPatterns(s: Services): void {
  s.patterns = new PatternStore(s, join(s.paths.resources, 'patterns'));
  for (const tool of patternTools(s.patterns)) ifBuilt(s.tools)?.register(tool);
}
