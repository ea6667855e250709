import type { Mode } from '../../../common/records/mode.ts';
import type { Services } from '../../services.ts';
import { orList } from '../schema-problems.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import { matchesToolPatterns, namesTool } from './tool-patterns.ts';

/** They only lead to other tools, so every mode has them. */
export const surfaceTools = ['tools.find', 'tools.call'];

export function isToolAvailable(services: Services, { name, worksWhen }: ToolDefinition, mode: Mode): boolean {
  if (surfaceTools.includes(name)) return true;
  if (!matchesToolPatterns(name, mode.tools)) return false;
  return !worksWhen || worksWhen.here(services) || (worksWhen.named === true && namesTool(mode.tools, name));
}

export function whyToolUnavailable(services: Services, tool: ToolDefinition): string {
  const { name, worksWhen } = tool;
  if (worksWhen?.why && !worksWhen.here(services)) return worksWhen.why(name);
  const modes = services.modes.list().filter((mode) => isToolAvailable(services, tool, mode));
  if (modes.length === 0) return `${name} cannot work here right now.`;
  return `${name} works in mode ${orList(modes.map(({ key }) => key))}.`;
}
