import { secretHandlePattern } from '../../../../common/secrets/secret-handles.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';

const maxChars = 60;

/** The words that introduce the value at `position`: "GitHub token for CI" of "GitHub token for CI: …". */
export function labelBeforeValue(text: string, position: number): string {
  const stretch = text.slice(lineStart(text, position), position).split(secretHandlePattern).at(-1) ?? '';
  let end = stretch.length;
  while (/[\s:=>"'`*_#([{-]/.test(stretch.charAt(end - 1))) end--;
  const words = stretch.slice(0, end).replace(/^[\s>*#-]+/, '');
  return words.length > maxChars ? words.slice(-maxChars).replace(/^\S*\s+/, '') : words;
}

export function secretLabelAt(text: string, position: number, fallback: string): string {
  const words = labelBeforeValue(text, position);
  return firstChars((words.match(/\p{L}/gu)?.length ?? 0) >= 4 ? words : fallback, 120);
}

export function lineAt(text: string, position: number): string {
  const end = text.indexOf('\n', position);
  return text.slice(lineStart(text, position), end < 0 ? undefined : end);
}

function lineStart(text: string, position: number): number {
  return text.slice(0, position).lastIndexOf('\n') + 1;
}
