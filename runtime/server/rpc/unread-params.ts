import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import { asObject, isGiven } from '../../../common/json.ts';

/**
 * What a method that ignores further keys tells the agent or script that sent some: a misnamed filter gives the whole list,
 * and a misnamed person gives the task to somebody else.
 */
export function unreadNote(method: string, { properties = {} }: JsonSchema, sent: unknown): string | undefined {
  const params = asObject(sent);
  const unread = Object.keys(params).filter((key) => !(key in properties) && isGiven(params[key]));
  if (unread.length === 0) return undefined;
  const known = Object.keys(properties);
  const takes = known.length > 0 ? `takes ${known.join(', ')}` : 'takes no parameters';
  return `${unread.join(', ')} had no effect: ${method} ${takes}.`;
}
