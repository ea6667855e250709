import { tryParseJson } from '../../../common/json.ts';

/** More than data needs, and far from what exhausts the stack of whoever walks through it. */
const maxDepth = 500;
const [quote, backslash, openList, closeList, openObject, closeObject] = [34, 92, 91, 93, 123, 125];

/** Nothing for a text that is no JSON, or nested so deep that parsing it would hold the runtime up for seconds. */
export function parseAppJson(text: string): unknown {
  return isTooDeep(text) ? undefined : tryParseJson(text);
}

function isTooDeep(text: string): boolean {
  let depth = 0;
  let inString = false;
  for (let at = 0; at < text.length; at++) {
    const char = text.charCodeAt(at);
    if (char === quote) inString = !inString;
    else if (inString) at += char === backslash ? 1 : 0;
    else if (char === openList || char === openObject) depth++;
    else if (char === closeList || char === closeObject) depth--;
    if (depth > maxDepth) return true;
  }
  return false;
}
