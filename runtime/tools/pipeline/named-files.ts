import type { JsonObject } from '../../../common/json.ts';
import { realPathReadings } from '../../../machine/files/real-path.ts';
import { stateOfPath } from '../../security/requests/run-places.ts';
import type { ToolContext } from '../tool-context.ts';
import type { Need, ToolDefinition } from '../tool-definition.ts';

/**
 * Where the files and folders really lie that a step names, and which state a file is in that it hands over or runs. The
 * person's yes is for these: until the step is taken, a link may lead elsewhere, and a file hold something else.
 */
export function namedFiles(tool: ToolDefinition, args: JsonObject, needs: readonly Need[], context: ToolContext) {
  const { workspace } = context.services.paths;
  const isLook = tool.category === 'read' || tool.category === 'think';
  const placesOf = (path: string) => realPathReadings(path, workspace);
  const named = needs.flatMap(({ path, capability }) =>
    path === undefined
      ? []
      : placesOf(path).map((real) => (capability === 'read' && !isLook ? stateOfPath(real) : real)),
  );
  const run = tool.needs?.runs?.(args, context) ?? [];
  const whole = [...run, ...needs.flatMap(({ hands = [] }) => hands)];
  return [...new Set([...named, ...whole.flatMap(placesOf).map(stateOfPath)])].sort();
}
