// Texts for agents name tools freely, and no writer of one has to ask who reads it: an agent that lacks a tool is told so where
// its mode stands in the prompt, and again behind each answer that names one.
import type { Mode } from '../../../common/records/mode.ts';
import { listText } from '../../../common/text/present-texts.ts';
import { refusedToOthers } from '../../security/gate/others-steps.ts';
import type { ToolContext } from '../tool-context.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import { isToolAvailable, whyToolUnavailable } from './availability.ts';

const toolNames = /(?<![\w./@-])[a-z]+(?:\.[a-z_]+)+(?![\w(/-]|\.\w)/g;
const instead =
  'I go on without it: what needs it I leave to a colleague who has it, or say in my answer that it is missing.';

/** Why the agent may not call the tool in this turn, whatever the arguments. */
export function whyClosed(tool: ToolDefinition, context: ToolContext): string | undefined {
  const { services, mode, fromPc } = context;
  if (!isToolAvailable(services, tool, services.modes.get(mode))) return whyToolUnavailable(services, tool);
  const toGuests = typeof tool.refusedToGuests === 'string' ? tool.refusedToGuests : undefined;
  return refusedToOthers(tool, context) ?? (fromPc === undefined ? undefined : toGuests);
}

/** The line behind a text that names tools which the agent can't call. `called` has said of itself what there is to say. */
export function lackedTools(text: string, called: string, context: ToolContext): string | undefined {
  const lacked = [...new Set(text.match(toolNames))].filter((name) => {
    const tool = name === called ? undefined : context.services.tools.get(name);
    return tool && whyClosed(tool, context);
  });
  return lacked.length > 0 ? `Not among my tools in this turn: ${listText(lacked)}. ${instead}` : undefined;
}

/** What the prompt says of a mode that leaves out tools: the agent sees which it has. */
export function toolsOfMode({ tools }: Mode): string {
  const hasAll = tools.every((pattern) => pattern === '*');
  return hasAll
    ? ''
    : `This mode leaves out some tools. Where a text names one that I am not shown, and tools.find neither: ${instead}`;
}
