// In a turn that others' words woke, what a call does decides, and not what it is called: no change, and nothing that leaves
// this PC, goes without a question.
import type { JsonObject } from '../../../common/json.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Does, Need, ToolDefinition } from '../../tools/tool-definition.ts';
import type { ToolEffect } from '../../tools/tool-effect.ts';
import { isOutsider } from '../../visibility/colleague-ids.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';

/** Why an outsider's turn may not call the tool. */
export function refusedToOutsiders({ ownersAlone }: Pick<ToolDefinition, 'ownersAlone'>, context: ToolContext) {
  const view = ownersAlone && viewOf(context);
  if (!view?.people.some(isOutsider)) return undefined;
  return `${view.why}. This is the owner's alone to order: I go on without it.`;
}

export function doesOf({ does }: Pick<ToolDefinition, 'does'>, args: JsonObject, context: ToolContext): Does {
  return typeof does === 'function' ? does(args, context) : does;
}

/** What the gate is asked in such a turn besides what the tool itself declares. */
export function othersNeeds(
  tool: ToolDefinition,
  { args, effect, declared }: { args: JsonObject; effect: ToolEffect; declared: readonly Need[] },
  context: ToolContext,
): Need[] {
  const view = viewOf(context);
  if (!view) return [];
  const isSilent = declared.length === 0 && ['changes', 'sends'].includes(doesOf(tool, args, context));
  return [
    ...(effect.paid && view.people.some(isOutsider) ? [{ capability: 'money' } as const] : []),
    ...(isSilent ? [{ capability: 'message' } as const] : []),
  ];
}

function viewOf({ services, runId }: ToolContext) {
  return colleagueView(services, runId);
}
