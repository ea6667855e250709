import { realWorkspacePath } from '../../../tools/files/workspace-paths.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { isMemoryPlace } from './vector-search.ts';

export function resolvePlace(context: ToolContext, given: string): string {
  const place = given.trim();
  // The index trims what it is given, so a real path is trimmed here already, where the gate still sees it.
  return place === 'catalog' || isMemoryPlace(place) ? place : realWorkspacePath(context, place).trim();
}
