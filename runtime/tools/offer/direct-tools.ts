import type { Mode } from '../../../common/records/mode.ts';
import type { EngineCaps } from '../../engines/contract/engine.ts';
import type { Services } from '../../services.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import { learnedTools } from './learned-tools.ts';
import { namesTool } from './tool-patterns.ts';

/** Which tools are sent whole with every model call: those that the mode's work nearly always needs, and the learned ones. */
export function directTools(services: Services, agentId: string, mode: Mode, { ownTools, noShell }: EngineCaps) {
  const places = new Set<string | undefined>(['always', mode.workspace, mode.category]);
  if (!ownTools) places.add('without-own-tools');
  if (noShell) places.add('without-shell');
  const named = [...mode.tools.filter((pattern) => !/[!*]/.test(pattern)), ...learnedTools(services, agentId)];
  return ({ name, direct = [] }: ToolDefinition) => direct.some((place) => places.has(place)) || namesTool(named, name);
}
