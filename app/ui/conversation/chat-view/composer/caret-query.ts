export interface CaretQuery {
  kind: 'slash' | 'mention';
  query: string;
  start: number;
}

const longestName = 80;
/** Behind a blank or a bracket, and in scripts that put no blank there. */
const typedName = /(?:^|[\s(\p{Lo}\u3000-\u303f\uff01-\uff65])[@＠]([\p{L}\p{N}\p{M}._-]*)$/u;

/** The command or the name that is being typed at the caret. */
export function caretQuery(text: string, caret: number): CaretQuery | undefined {
  const before = text.slice(Math.max(0, caret - longestName), caret);
  if (caret <= longestName && /^\/[a-z]*$/.test(before)) return { kind: 'slash', query: before.slice(1), start: 0 };
  const word = typedName.exec(before)?.[1];
  return word === undefined ? undefined : { kind: 'mention', query: word, start: caret - word.length - 1 };
}
