import { asObject, isPlainObject, tryParseJson } from '../json.ts';

/** The new id of an old one; nothing for an id that stays. */
type Moves = Pick<ReadonlyMap<string, string>, 'get'>;

const stamp = String.raw`\d+\.\d+\.\d+`;
// An id stands alone, as a string in JSON, or as a piece of a compound key: "chat:<id>", "task::<id>", "<id>|main",
// two ids joined by NUL (raw or as JSON writes it), "conversations/<id>", a path through "agents/<id>/".
// Not after any other slash: folders of other names do not move with an id.
const before = String.raw`^|["|\0]|\\u0000|[\w:]:|\b(?:agents|branches|chats|conversations|schedules|spaces|tasks)/|\bagents\\{1,2}`;
const after = String.raw`$|["|\0:/#@]|\\(?!["nrt])`;
const reference = `(?<=${before})${stamp}(?=${after})`;
const references = new RegExp(reference, 'g');
/** In a sentence an id has no quotes, and only its surroundings tell it from a version or a piece of a longer name. */
const named = new RegExp(String.raw`${reference}|(?<![\w.@^~=<>/\\+-]|version )${stamp}(?![\w+-]|\.\d)`, 'g');

/** In one pass, so that an id never moves twice when two swap. */
export function rewriteReferences(text: string, moves: Moves): string {
  return moves.get(text) ?? text.replace(references, (id) => moves.get(id) ?? id);
}

/** For a text that agents read, or JSON that holds such texts. */
export function rewriteNamedIds(text: string, moves: Moves): string {
  const json = /^[[{]/.test(text) ? tryParseJson(text) : undefined;
  if (!isPlainObject(json)) return json ? JSON.stringify(inStrings(json, moves)) : inText(text, moves);
  const { kept, ...fields } = json;
  const rewritten = asObject(inStrings(fields, moves));
  // What a service has sealed it takes back unchanged, or not at all.
  const sealHolds = JSON.stringify(inStrings(kept, moves)) === JSON.stringify(kept);
  return JSON.stringify(sealHolds ? { ...rewritten, kept } : rewritten);
}

function inText(text: string, moves: Moves): string {
  return text.replace(named, (id) => moves.get(id) ?? id);
}

function inStrings(value: unknown, moves: Moves): unknown {
  if (typeof value === 'string') return inText(value, moves);
  if (Array.isArray(value)) return value.map((item) => inStrings(item, moves));
  if (!isPlainObject(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, inStrings(inner, moves)]));
}
