// In the owner's own turn, a first letter to somebody whom their order does not name asks in every mode.
import { attempt } from '../../../common/attempt.ts';
import { asObject, asText } from '../../../common/json.ts';
import { listText } from '../../../common/text/present-texts.ts';
import type { CallAtHand } from '../../tools/calls-at-hand.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Need, ToolDefinition } from '../../tools/tool-definition.ts';
import type { Addressee, ToolEffect } from '../../tools/tool-effect.ts';
import { toolNameOf } from '../../tools/wire-names.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { isCalled, OwnersOrder } from './owners-order.ts';

const written = 'security.written-to';
/** By the arguments of the call. */
const reached = new WeakMap<object, Promise<Pick<ToolEffect, 'writesTo'> | undefined>>();

/**
 * Each letter that an agent's tool writes comes by here before anybody is asked, from a mailbox, by another app or as an
 * invitation: what throws here keeps it from going. An app that answers by a thread's id alone names nobody in `writesTo`, and a
 * letter that is written on a website is a press there (`classify-step.ts`).
 *
 * A yes is for the addresses that its question names: those of this letter, and of the others that the model wants to write
 * in the same answer. Where each letter asks anyway, its question names its own.
 */
export async function letterNeeds(
  tool: ToolDefinition,
  { writesTo = [] }: Pick<ToolEffect, 'writesTo'>,
  context: ToolContext,
): Promise<Need[]> {
  const { services, agent, runId } = context;
  if (writesTo.length === 0 || colleagueView(services, runId)) return [];
  const own = await strangersAmong(writesTo, tool, context);
  if (own.length === 0) return [];
  const isFree = services.security.check({ agentId: agent.id, runId, capability: 'message' }) === 'open';
  const others = isFree
    ? await Promise.all(services.tools.atHand.of(runId).map((call) => strangersOf(call, context)))
    : [];
  const all = [...new Set([...own, ...others.flat()])];
  const extent = all.length > 1 ? ' Your answer is for the first letter to each of them.' : '';
  const about = `Nothing was written to ${listText(all)} before, and your own words do not plainly ask for it.${extent}`;
  return all.map((address) => ({ capability: 'message', eachTime: true, matter: `first letter to ${address}`, about }));
}

/** For whatever keeps no letters itself. */
export function noteLetters({ lettersWith }: ToolDefinition, { writesTo = [] }: ToolEffect, { services }: ToolContext) {
  if (lettersWith) return;
  const now = services.clock.now();
  for (const { address } of writesTo) services.kv.set(written, address.toLowerCase(), now, now);
}

async function strangersOf({ name, args }: CallAtHand, context: ToolContext): Promise<string[]> {
  const { tools } = context.services;
  const called = toolNameOf(tools, name);
  if (called === 'tools.call') return strangersOf({ name: asText(args.name), args: asObject(args.args) }, context);
  const tool = tools.get(called);
  const told = tool && attempt(() => tool.describe(args, context).writesTo);
  if (!told) return [];
  // Whom a reply reaches, only its mailbox knows: it is asked once for each.
  const found = reached.get(args) ?? Promise.resolve(tool.lookUp?.(args, context)).catch(() => undefined);
  reached.set(args, found);
  return strangersAmong([...told, ...((await found)?.writesTo ?? [])], tool, context);
}

async function strangersAmong(people: readonly Addressee[], tool: ToolDefinition, context: ToolContext) {
  const order = OwnersOrder.of(context);
  const strangers: string[] = [];
  for (const { address } of people) {
    if (!order.namesAddress(address) && !(await isKnown(address.toLowerCase(), order, tool, context)))
      strangers.push(address.toLowerCase());
  }
  return strangers;
}

/**
 * They got a letter before, or the order means them by a name: then a letter of theirs came from there, and none with that name
 * came from or went to anybody else.
 */
async function isKnown(address: string, order: OwnersOrder, { lettersWith }: ToolDefinition, context: ToolContext) {
  if (!lettersWith) return context.services.kv.has(written, address);
  const isThere = (one: Addressee) => one.address.toLowerCase() === address;
  const { from, to } = await lettersWith(address, context);
  if (to.some(isThere)) return true;
  const names = new Set(from.filter(isThere).flatMap((one) => order.namesMeaning(one)));
  for (const name of names) {
    const letters = await lettersWith(name, context);
    if ([...letters.from, ...letters.to].filter((one) => isCalled(one, name)).every(isThere)) return true;
  }
  return false;
}
