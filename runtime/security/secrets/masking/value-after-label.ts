import type { Span } from '../../../../common/redaction/replace-spans.ts';

export const labelWindow = 120;

const asides = /\[[^\]\r\n]{0,40}\]|#[\w-]{1,60}/g;
const harmlessAsides = /\[(?:ref=\w+|active|disabled|readonly|required)\]|#[\w-]{1,60}/gi;
const runWithDigit = /(?<![\p{L}\p{N}])\p{L}*\p{N}/u;
const plainLead = /^[ \t'"*):=]*(?:\b(?:code|is|ist|lautet)\b[ \t'"*):=]*){0,2}$/i;
const plainLineStart = /^[ \t]*(?:[+-][ \t]*)?(?:(?:text|value):[ \t]*)?['"]?$/i;
const lineNumber = /^[ \t]*\d{1,7}(?:→|[.:)]\s|\t| ?\|)/;

/**
 * Where the value of a label begins: on its line, or on the next when the label's line ends in ":" or "=".
 * `direct` says that nothing but filler stands between the two. `labels` are the labels that follow.
 */
export function valueAfterLabel(
  text: string,
  labelEnd: number,
  labels: Span[],
): { start: number; direct: boolean } | undefined {
  const window = text.slice(labelEnd, labelEnd + labelWindow);
  let blanked = window.replace(asides, (aside) => ' '.repeat(aside.length));
  for (const { start, end } of labels) {
    blanked = blanked.slice(0, start - labelEnd) + ' '.repeat(end - start) + blanked.slice(end - labelEnd);
  }
  const lineEnd = (from: number) => (window.includes('\n', from) ? window.indexOf('\n', from) : window.length);
  const isPlain = (end: number) => plainLead.test(window.slice(0, end).replace(harmlessAsides, '').trimEnd());

  const end = lineEnd(0);
  const rest = blanked.slice(0, end);
  const onLine = rest.search(runWithDigit);
  if (onLine >= 0) return { start: labelEnd + onLine, direct: isPlain(onLine) };

  if (end === window.length || /[\p{L}\p{N}]/u.test(rest) || !/[:=]\s*$/.test(rest)) return undefined;
  const nextEnd = lineEnd(end + 1);
  const from = end + 1 + (lineNumber.exec(window.slice(end + 1, nextEnd))?.[0].length ?? 0);
  const below = blanked.slice(from, nextEnd).search(runWithDigit);
  if (below < 0) return undefined;
  return {
    start: labelEnd + from + below,
    direct: isPlain(end) && plainLineStart.test(window.slice(from, from + below)),
  };
}
