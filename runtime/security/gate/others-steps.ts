// In a turn that others' words woke, what a call does decides, and not what it is called: no change, and nothing that leaves
// this PC, goes without a question.
import type { JsonObject } from '../../../common/json.ts';
import type { Services } from '../../services.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Does, Need, ToolDefinition } from '../../tools/tool-definition.ts';
import type { ToolEffect } from '../../tools/tool-effect.ts';
import { isOutsider } from '../../visibility/colleague-ids.ts';
import { type ColleagueView, colleagueView } from '../../visibility/colleague-turn.ts';
import { learnedText, readInside } from './others-addresses.ts';
import type { Yes } from './yes.ts';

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
  const isForOutsiders = view.standing.some(isOutsider);
  const acts = ['changes', 'sends'].includes(doesOf(tool, args, context));
  // That it works in an open tab or a mailbox says nothing of what it does there.
  const place = isForOutsiders
    ? declared.find(({ web, mailbox }) => web === 'tab' || mailbox !== undefined)
    : undefined;
  return [
    ...(effect.paid && isForOutsiders ? [{ capability: 'money' } as const] : []),
    ...(acts && declared.length === 0 ? [{ capability: 'message' } as const] : []),
    ...(acts && place ? [actingNeed(context.services, view, place)] : []),
  ];
}

/** One question for all that the call does there. */
function actingNeed(services: Services, view: ColleagueView, { mailbox }: Need): Need {
  const about = mailbox === undefined ? learnedText('The page', readInside(services, view)) : undefined;
  return { capability: 'message', mailbox, eachTime: true, about };
}

/** Whether the question about the call showed the step already: in a turn for outsiders it names all that the call does. */
export function wasShown(services: Services, runId: string, yes: Yes | undefined): boolean {
  return yes?.named !== undefined && colleagueView(services, runId)?.standing.some(isOutsider) === true;
}

function viewOf({ services, runId }: ToolContext) {
  return colleagueView(services, runId);
}
