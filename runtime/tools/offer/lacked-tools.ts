// Texts for agents name tools freely, and no writer of one has to ask who reads it: wherever a text reaches an agent, in its
// prompt, while it works or as a call's answer, it is told here which of them it lacks.
import { listText } from '../../../common/text/present-texts.ts';
import { refusedToOthers } from '../../security/gate/others-steps.ts';
import type { ToolContext } from '../tool-context.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import { isToolAvailable, whyToolUnavailable } from './availability.ts';

/** The turn that reads. Before it runs, a prompt is written for the agent alone. */
export type ToolReader = Pick<ToolContext, 'services' | 'mode' | 'fromPc'> & { runId: string | undefined };

/** No path, file name, address or call in code. */
const toolNames = /(?<![\w./@-])[a-z]+(?:\.[a-z_]+)+(?![\w(/-]|\.\w)/g;

/** Why the agent may not call the tool in this turn, whatever the arguments. */
export function whyClosed(tool: ToolDefinition, reader: ToolReader): string | undefined {
  const { services, mode, fromPc } = reader;
  if (!isToolAvailable(services, tool, services.modes.get(mode))) return whyToolUnavailable(services, tool);
  const toGuests = typeof tool.refusedToGuests === 'string' ? tool.refusedToGuests : undefined;
  return refusedToOthers(tool, reader) ?? (fromPc === undefined ? undefined : toGuests);
}

/** The line that goes with a text which names tools that its reader can't call. `known`: what it says enough of itself. */
export function lackedTools(text: string, reader: ToolReader, known?: string): string | undefined {
  const lacked = [...new Set(text.match(toolNames))].filter((name) => {
    const tool = name === known ? undefined : reader.services.tools.get(name);
    return tool && whyClosed(tool, reader);
  });
  if (lacked.length === 0) return undefined;
  return `Not among my tools in this turn: ${listText(lacked.sort())}. I go on without: what needs them I leave to a colleague who has them, or say in my answer that they are missing.`;
}
