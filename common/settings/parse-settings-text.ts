import { isDeeperThan, isPlainObject, type JsonObject, tryParseJson } from '../json.ts';
import { stripJsonComments } from './strip-json-comments.ts';

/** `whole`: why the file as a whole cannot be used. */
export type ParsedSettings = { data: JsonObject } | { whole: string };

/** Far beyond any setting, and far below what would overflow the stack of whoever copies or writes the value. */
const maxDepth = 64;

/** Nobody empties the file to say something: an editor, a sync tool or a power cut does. */
export function parseSettingsText(text: string): ParsedSettings {
  const json = stripJsonComments(text).trim();
  if (!json) return { whole: 'settings.json is empty' };
  const data = tryParseJson(json);
  if (data === undefined || isDeeperThan(data, maxDepth)) return { whole: 'settings.json is not valid JSON' };
  return isPlainObject(data) ? { data } : { whole: 'settings.json is not a JSON object' };
}
