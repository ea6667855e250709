// In a turn that others' words woke, what a call does decides, and not what it is called: no change, and nothing that leaves
// this PC, goes without a question.
import { OstrelError } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { type Does, type Need, rulesOfShown, type ToolDefinition } from '../../tools/tool-definition.ts';
import type { ToolEffect } from '../../tools/tool-effect.ts';
import { isOutsider } from '../../visibility/colleague-ids.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { hearerNeeds } from './hearers.ts';
import { showsOf } from './known-links.ts';
import { learnedText, readInside } from './others-addresses.ts';
import { permissionRules } from './permission-rules.ts';

export function doesOf({ does }: Pick<ToolDefinition, 'does'>, args: JsonObject, context: ToolContext): Does {
  return typeof does === 'function' ? does(args, context) : does;
}

/**
 * Why a turn for others may not call the tool. This comes first of all: what a step is called may name the agent, space or PC
 * that its arguments guess.
 */
export function refusedToOthers(
  { ownersAlone, needs }: ToolDefinition,
  { services, runId }: Pick<ToolContext, 'services'> & { runId: string | undefined },
) {
  const isOwners = needs.gate !== undefined && permissionRules[needs.gate].orderedBy === 'owner';
  const view = isOwners || ownersAlone ? colleagueView(services, runId) : undefined;
  if (!view || !(isOwners || view.people.some(isOutsider))) return undefined;
  return `${view.why}. This is the owner's alone to order: I go on without it.`;
}

/** In such a turn, nobody is told what is the owner's by a tool about which the gate is not even asked. */
export function refuseWhatIsOwners(
  tool: ToolDefinition,
  args: JsonObject,
  needs: readonly Need[],
  { services, runId }: ToolContext,
): void {
  const view = needs.length === 0 ? colleagueView(services, runId) : undefined;
  if (!view || rulesOfShown(showsOf(tool, args, view.people)).open) return;
  throw new OstrelError('forbidden', `${view.why}. ${tool.name} shows what is the owner's: I go on without it.`);
}

/** What the gate is asked besides what the tool itself declares. In the owner's own turn, only whom it reaches may ask. */
export function othersNeeds(
  tool: ToolDefinition,
  { args, effect, declared }: { args: JsonObject; effect: ToolEffect; declared: readonly Need[] },
  context: ToolContext,
): Need[] {
  const does = doesOf(tool, args, context);
  const reached = does === 'adds' ? hearerNeeds(tool, { args, effect }, context) : [];
  const view = colleagueView(context.services, context.runId);
  if (!view) return reached;
  const isForOutsiders = view.standing.some(isOutsider);
  const needs: Need[] = effect.paid && isForOutsiders ? [{ capability: 'money' }] : [];
  if (does === 'reads' || does === 'adds') return [...reached, ...needs];
  if (declared.length === 0) return [...needs, { capability: 'message' }];
  // That it works in an open tab or a mailbox says nothing of what it does there: one question is for all of that.
  const place = declared.find(({ web, mailbox }) => web === 'tab' || mailbox !== undefined);
  if (!place || !isForOutsiders) return needs;
  const { mailbox } = place;
  const about = mailbox === undefined ? learnedText('The page', readInside(context.services, view).tells) : undefined;
  return [...needs, { capability: 'message', mailbox, eachTime: true, about }];
}
