// An id stands alone, as a string in JSON, or as a piece of a compound key: "chat:<id>", "<id>:<id>", "<id>|main",
// two ids joined by NUL (raw or as JSON writes it), "conversations/<id>", a path through "agents/<id>/".
// Not after any other slash: folders of other names do not move with an id.
const before = String.raw`^|["|\0]|\\u0000|\w:|\b(?:agents|conversations|schedules|spaces|tasks)/|\bagents\\{1,2}`;
const after = String.raw`$|["|\0:/#@]|\\(?!["nrt])`;
const reference = new RegExp(String.raw`(?<=${before})\d+\.\d+\.\d+(?=${after})`, 'g');

/** In one pass, so that an id never moves twice when two swap. */
export function rewriteReferences(text: string, moves: Map<string, string>): string {
  return moves.get(text) ?? text.replace(reference, (id) => moves.get(id) ?? id);
}
