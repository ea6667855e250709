import { asText } from '../../../common/json.ts';
import type { ToolStart } from '../../engines/contract/engine-event.ts';
import { readingTool } from '../../org/delivery/brakes/what-is-new.ts';
import type { ToolRegistry } from '../../tools/tool-registry.ts';
import { toolNameOf } from '../../tools/wire-names.ts';

/** Whether words beside a call belong to the answer: always, or only when no other words beside a call follow. */
export type Stays = 'always' | 'last' | undefined;

type Tools = Pick<ToolRegistry, 'get'>;

const ownCommands = ['Bash', 'exec', 'shell', 'wait'];

/**
 * "Let me look" before a search or a command is no part of the answer. Beside all else may stand what the person asked
 * for. A coding agent tells of each file that it changes, so of those words only the last ones stay.
 */
export function staysBeside(tools: Tools, { name, args, own }: ToolStart): Stays {
  if (!own) return isLook(tools, name === 'tools.call' ? asText(args.name) : name) ? undefined : 'always';
  if (toolsInScript(tools, asText(args.source)).some((called) => !isLook(tools, called))) return 'always';
  return readingTool.test(name) || ownCommands.includes(name) ? undefined : 'last';
}

function isLook(tools: Tools, spelled: string): boolean {
  const name = toolNameOf(tools, spelled);
  return name === 'shell.exec' || tools.get(name)?.category === 'read';
}

/** Codex reaches our tools from scripts. */
function toolsInScript(tools: Tools, source: string): string[] {
  const names = [...source.matchAll(/(?:\btools\.)?([a-z]+(?:__|\.)[a-z_]+)/g)].map(([, name = '']) =>
    toolNameOf(tools, name),
  );
  return names.filter((name) => name !== 'tools.call' && tools.get(name));
}
