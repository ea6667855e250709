import { asText } from '../../../common/json.ts';
import type { ToolStart } from '../../engines/contract/engine-event.ts';
import { readingTool } from '../../org/delivery/brakes/run-did-work.ts';
import type { ToolRegistry } from '../../tools/tool-registry.ts';
import { toolNameOf } from '../../tools/wire-names.ts';

/** Whether words beside a call belong to the answer: always, or only when no other words beside a call follow. */
export type Stays = 'always' | 'last' | undefined;

const ownCommands = ['Bash', 'exec', 'shell', 'wait'];

/**
 * "Let me look" before a search or a command is no part of the answer. Beside all else may stand what the person asked
 * for. A coding agent tells of each file that it changes, so of those words only the last ones stay.
 */
export function staysBeside(tools: Pick<ToolRegistry, 'get'>, { name, args, own }: ToolStart): Stays {
  if (own) return readingTool.test(name) || ownCommands.includes(name) ? undefined : 'last';
  const called = name === 'tools.call' ? toolNameOf(tools, asText(args.name)) : name;
  return called === 'shell.exec' || tools.get(called)?.category === 'read' ? undefined : 'always';
}
