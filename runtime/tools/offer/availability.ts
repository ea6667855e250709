import type { Mode } from '../../../common/records/mode.ts';
import type { Services } from '../../services.ts';
import { orList } from '../schema-problems.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import { matchesToolPatterns, namesTool } from './tool-patterns.ts';

/** They only lead to other tools, so every mode has them. */
export const surfaceTools = ['tools.find', 'tools.call'];

/** The agent may call it, for this PC or another one. */
export function isToolAvailable(services: Services, tool: ToolDefinition, mode: Mode): boolean {
  return (
    worksHere(services, tool, mode) || (matchesToolPatterns(tool.name, mode.tools) && worksElsewhere(services, tool))
  );
}

/** It works on this PC. */
export function worksHere(services: Services, { name, worksWhen }: ToolDefinition, mode: Mode): boolean {
  if (surfaceTools.includes(name)) return true;
  if (!matchesToolPatterns(name, mode.tools)) return false;
  return !worksWhen || worksWhen.here(services) || (worksWhen.named === true && namesTool(mode.tools, name));
}

/** Another PC may have what is missing here, and says so itself when it is called. */
function worksElsewhere(services: Services, { remote, worksWhen }: ToolDefinition): boolean {
  return remote === true && worksWhen?.elsewhere?.(services) === true && services.pcs.store.hasOtherPc();
}

/** Of a tool with such a rule, whether it allows calls to other PCs. */
export function allowsElsewhere(services: Services, { worksWhen }: Pick<ToolDefinition, 'worksWhen'>): boolean {
  return !worksWhen || worksWhen.elsewhere?.(services) === true;
}

export function whyToolUnavailable(services: Services, tool: ToolDefinition): string {
  const { name, worksWhen } = tool;
  const other = worksElsewhere(services, tool) ? ' Another PC may do it: device takes its number.' : '';
  if (worksWhen?.why && !worksWhen.here(services)) return worksWhen.why(name, services) + other;
  const modes = services.modes.list().filter((mode) => isToolAvailable(services, tool, mode));
  if (modes.length === 0) return `${name} cannot work here right now.`;
  return `${name} works in mode ${orList(modes.map(({ key }) => key))}.`;
}
