import { errorText, throwBadRequest } from '../../../../common/errors.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { whyToolUnavailable, worksHere } from '../../../tools/offer/availability.ts';
import { checkArguments } from '../../../tools/pipeline/check-arguments.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { toolNameOf } from '../../../tools/wire-names.ts';

export interface Source {
  tool: string;
  args?: JsonObject;
}

/** The read tool whose output a decision rests on. Refuses one that the agent could not call as it is. */
export function resolveSource(source: Source, context: ToolContext): Source {
  const { services, mode } = context;
  const name = toolNameOf(services.tools, source.tool);
  const tool = services.tools.get(name);
  if (!tool) {
    throwBadRequest(`Unknown source tool "${cutText(source.tool, 100)}". Name a read tool I can use, e.g. files.list.`);
  }
  if (tool.category !== 'read') {
    throwBadRequest(
      `${name} cannot be a source: a source only reads (its category is ${tool.category}). I call it myself if I need it.`,
    );
  }
  if (!worksHere(services, tool, services.modes.get(mode))) {
    throwBadRequest(`${whyToolUnavailable(services, tool)} So it cannot be a source.`);
  }
  const args = checkArguments({ ...tool, name: `the source ${name}` }, source.args);
  try {
    tool.describe(args, context);
  } catch (error) {
    throwBadRequest(`Invalid arguments for the source ${name}: ${errorText(error)}`);
  }
  return { tool: name, args };
}
