import { is } from '../../common/fields/is.ts';
import { isPlainObject, type JsonObject, tryParseJson } from '../../common/json.ts';
import { listPart } from '../../common/list-part.ts';
import type { ToolCallResult } from './tool-result.ts';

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

const restStart = 'There are more (skip less for each that has left the list by then): ';

/** For a list that goes on behind so many. Whoever ends or removes what they read would pass as many over. */
export function restLine({ tool, args }: ListCall, read: number): string {
  return `${restStart}${tool} ${JSON.stringify({ ...args, skip: (args.skip ?? 0) + read })}`;
}

/** The list is on another PC or in another company, where the call that reads on has to lead, too. */
export function restThere(result: ToolCallResult, callThere: (call: ListCall) => ListCall): ToolCallResult {
  const lead = (line: string) => {
    const [tool = '', ...args] = line.startsWith(restStart) ? line.slice(restStart.length).split(' ') : [];
    const given = tryParseJson(args.join(' '));
    if (!isPlainObject(given)) return line;
    const call = callThere({ tool, args: given });
    return `${restStart}${call.tool} ${JSON.stringify(call.args)}`;
  };
  const content = result.content.map((part) =>
    part.type === 'text' ? { ...part, text: part.text.split('\n').map(lead).join('\n') } : part,
  );
  return { ...result, content };
}
