import { isDeeperThan, isPlainObject, type JsonObject, tryParseJson } from '../json.ts';

/** `whole`: why the file as a whole cannot be used. */
export type ParsedSettings = { data: JsonObject } | { whole: string };

/** Far beyond any setting, and far below what would overflow the stack of whoever copies or writes the value. */
const maxDepth = 64;

// Both match strings too, up to the line's end when one is not closed, so that nothing inside a string is touched.
const stringOrComment = /"(?:[^"\\\n]+|\\.)*"?|\/\/[^\r\n]*|\/\*[\s\S]*?(?:\*\/|$)/g;
const stringOrTrailingComma = /"(?:[^"\\\n]+|\\.)*"?|,(?=[ \t\r\n]*[}\]])/g;

/** Nobody empties the file to say something: an editor, a sync tool or a power cut does. */
export function parseSettingsText(text: string): ParsedSettings {
  const json = stripJsonComments(text).trim();
  if (!json) return { whole: 'settings.json is empty' };
  const data = tryParseJson(json);
  if (data === undefined || isDeeperThan(data, maxDepth)) return { whole: 'settings.json is not valid JSON' };
  return isPlainObject(data) ? { data } : { whole: 'settings.json is not a JSON object' };
}

/** Plain JSON from JSON with comments and trailing commas. */
export function stripJsonComments(text: string): string {
  return text.replace(stringOrComment, blankOut).replace(stringOrTrailingComma, blankOut);
}

function blankOut(found: string): string {
  if (found.startsWith('"')) return found;
  return found.startsWith('//') ? '' : ' ';
}
