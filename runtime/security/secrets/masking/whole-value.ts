import { appFenceRanges } from '../../../../common/redaction/find-secrets.ts';
import { replaceSpans } from '../../../../common/redaction/replace-spans.ts';

const wordChar = /[\p{L}\p{N}_]/u;

/** Where the value stands as a whole: not as part of a longer word, and not in a mini-app's code. */
export function wholeValuePositions(text: string, value: string): number[] {
  if (!value) return [];
  const apps = appFenceRanges(text);
  const isGlued = (at: number) => wordChar.test(text.charAt(at - 1)) && wordChar.test(text.charAt(at));
  const positions: number[] = [];
  for (let at = text.indexOf(value); at >= 0; ) {
    const isWhole = !isGlued(at) && !isGlued(at + value.length) && !apps.some((app) => at >= app.start && at < app.end);
    if (isWhole) positions.push(at);
    at = text.indexOf(value, at + (isWhole ? value.length : 1));
  }
  return positions;
}

/** A handle stays as it is, also when its id holds the value. */
export function replaceWholeValue(text: string, value: string, mark: string): string {
  const spans = wholeValuePositions(text, value)
    .filter((start) => !/secret:\/\/[\w-]*$/.test(text.slice(Math.max(0, start - 140), start)))
    .filter((start) => !text.startsWith('secret://', start))
    .map((start) => ({ start, end: start + value.length, mark }));
  return replaceSpans(text, spans);
}
