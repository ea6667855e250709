import { is } from '../../common/fields/is.ts';
import type { JsonObject } from '../../common/json.ts';
import { listPart } from '../../common/list-part.ts';

/** Every tool takes it whose list may go on behind what it shows. */
export const skipField = {
  skip: is.integer(0).maybe().about('Reads on behind so many that I have read and that are still in the list.'),
};

export interface ListCall {
  tool: string;
  /** As the agent gave them. */
  args: JsonObject & { skip?: number };
}

/**
 * What a tool shows of a list from where its agent reads on, and the call that brings the rest. `found` begins there, and
 * holds at least one more than is shown when there is one.
 */
export function shownPart<Item>(
  { tool, args }: ListCall,
  found: readonly Item[],
  max: number,
): { items: Item[]; rest?: string } {
  const { items, more } = listPart(found, max);
  return more ? { items, rest: restLine({ tool, args }, items.length) } : { items };
}

/** For a list that goes on behind so many. Whoever ends or removes what they read would pass as many over. */
export function restLine({ tool, args }: ListCall, read: number): string {
  const call = `${tool} ${JSON.stringify({ ...args, skip: (args.skip ?? 0) + read })}`;
  return `There are more (skip less for each that has left the list by then): ${call}`;
}
