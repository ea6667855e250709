// Texts for agents name tools freely, and no writer of one has to ask who reads it: wherever a text reaches an agent, in its
// prompt, while it works or as a call's answer, it is told here which of them it lacks.
import { listText } from '../../../common/text/present-texts.ts';
import { asLines } from '../../../common/text/wording.ts';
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

/** What goes with a text that names tools which its reader can't call. `known`: what it says enough of itself. */
export function lackedTools(text: string, reader: ToolReader, known?: string): string | undefined {
  const named = [...new Set(text.match(toolNames))].sort().flatMap((name) => {
    const tool = name === known ? undefined : reader.services.tools.get(name);
    return tool && whyClosed(tool, reader) ? tool : [];
  });
  // Handed on, the work is still for the same people: no colleague may do it either.
  const isOwners = (tool: ToolDefinition) => refusedToOthers(tool, reader) !== undefined;
  const [owners, lacked] = [named.filter(isOwners), named.filter((tool) => !isOwners(tool))].map((tools) =>
    listText(tools.map(({ name }) => name)),
  );
  const lines = [
    lacked &&
      `Not among my tools in this turn: ${lacked}. I go on without: what needs them I leave to a colleague who has them, or say in my answer that they are missing.`,
    owners && `Closed to me and my colleagues in this turn, as only the owner orders it: ${owners}. I go on without.`,
  ];
  return asLines(lines) || undefined;
}
