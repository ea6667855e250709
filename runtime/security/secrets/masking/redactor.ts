import { type MarkedSpan, replaceSpans, type Span } from '../../../../common/redaction/replace-spans.ts';
import { secretLabelPattern } from '../../../../common/secrets/secret-field-labels.ts';
import { secretHandle } from '../../../../common/secrets/secret-handles.ts';
import {
  compactValue,
  encodedSpelling,
  encodedWithin,
  exactSpelling,
  looseSpelling,
  minShortChars,
  minValueChars,
  readSpelled,
  setupKeySpelling,
  shortSpelling,
  valueVariants,
} from './spelling.ts';
import { ValueHolders } from './value-holders.ts';
import { longestMatches, ValueIndex } from './value-index.ts';

const markPattern = /secret:\/\/([\w-]{1,128})|‹secret:[\w-]+›/g;

/** For a value that its label does not plainly introduce: it may be another number that only looks the same. */
const genericMark = '‹secret›';
const wordGoesOn = /^[\p{L}\p{N}]/u;
const lineGoesOn = /[ \t]+\p{L}/uy;
const labelWindow = 120;

const asides = /\[[^\]\r\n]{0,40}\]|#[\w-]{1,60}/g;
const harmlessAsides = /\[(?:ref=\w+|active|disabled|readonly|required)\]|#[\w-]{1,60}/gi;
const runWithDigit = /(?<![\p{L}\p{N}])\p{L}*\p{N}/u;
const plainLead = /^[ \t'"*):=]*(?:\b(?:code|is|ist|lautet)\b[ \t'"*):=]*){0,2}$/i;
const plainLineStart = /^[ \t]*(?:[+-][ \t]*)?(?:(?:text|value):[ \t]*)?['"]?$/i;
const lineNumber = /^[ \t]*\d{1,7}(?:→|[.:)]\s|\t| ?\|)/;

/** Masks the values it was told: as they are, encoded, split by separators, and short ones after a label. */
export class Redactor {
  readonly #setupKeys = new ValueIndex(setupKeySpelling);
  readonly #byValue = new ValueIndex(exactSpelling);
  readonly #loose = new ValueIndex(looseSpelling);
  readonly #encoded = new ValueIndex(encodedSpelling);
  readonly #short = new ValueHolders();
  /** The mark of every id that was set, with a value or without. */
  readonly #marks = new Map<string, string>();
  readonly #ownMarks = new Set<string>();

  /** Replaces what the id had. Without a value nothing is masked, but the id's handle is left whole. */
  set(id: string, value = ''): void {
    this.remove(id);
    this.#marks.set(id, secretHandle(id));
    const compact = compactValue(value);
    if (value.length < minValueChars) {
      if (compact.length >= minShortChars) this.#short.add(id, [compact]);
      return;
    }
    if (compact.length >= minValueChars) this.#loose.add(id, [compact]);
    this.#byValue.add(id, valueVariants(value));
    this.#encoded.add(id, encodedWithin(value));
  }

  /** A two-factor setup key in upper case. It is found in any case and in the groups that sites show it in. */
  setSetupKey(id: string, base32: string): void {
    this.set(id);
    this.#setupKeys.add(id, [base32]);
  }

  setMarked(id: string, value: string, mark: string): void {
    this.remove(id);
    if (value.length < minValueChars) return;
    this.set(id, value);
    this.#marks.set(id, mark);
    this.#ownMarks.add(mark);
  }

  get #indexes(): ValueIndex[] {
    return [this.#setupKeys, this.#byValue, this.#loose, this.#encoded];
  }

  markOf(id: string): string {
    return this.#marks.get(id) ?? secretHandle(id);
  }

  remove(id: string): void {
    if (!this.#marks.delete(id)) return;
    for (const holders of [...this.#indexes, this.#short]) holders.remove(id);
  }

  redact(text: string): string {
    const masked = this.#indexes.reduce((rest, index) => this.#mask(rest, index), text);
    const codes = shortAfterLabels(masked, this.#short, (id) => this.markOf(id));
    return codes.length === 0 ? masked : replaceSpans(masked, this.#outsideMarks(masked, codes));
  }

  /** A masked text without the beginning of a value at its end, which the next words may complete. */
  withoutUnfinished(text: string): string {
    return text.slice(0, Math.min(...this.#indexes.map((index) => index.unfinishedFrom(text))));
  }

  #mask(text: string, index: ValueIndex): string {
    const matches = index.matches(text);
    if (matches.length === 0) return text;
    const spans = longestMatches(this.#outsideMarks(text, matches), text.length);
    return replaceSpans(
      text,
      spans.map(({ start, end, id }) => ({ start, end, mark: this.markOf(id) })),
    );
  }

  /**
   * Drops the spans that would cut into a mark, as a value does that is part of an id. Only marks of known ids count:
   * "secret://" in front of a value must not hide it.
   */
  #outsideMarks<Found extends Span>(text: string, spans: Found[]): Found[] {
    if (!text.includes('secret:')) return spans;
    const inside = new Uint8Array(text.length + 1);
    for (const { 0: mark, 1: word, index } of text.matchAll(markPattern)) {
      const length = word ? this.#handleLength(word) : this.#ownMarks.has(mark) ? mark.length : 0;
      inside.fill(1, index + 1, index + length);
    }
    return spans.filter(({ start, end }) => !inside[start] && !inside[end]);
  }

  /** A handle that took a value's place inside a longer word runs on into the rest of that word. */
  #handleLength(word: string): number {
    for (let id = word; id; id = id.slice(0, -1)) if (this.#marks.has(id)) return secretHandle(id).length;
    return 0;
  }
}

/** The PINs and codes of `short` that stand after the label of a secret field. */
function shortAfterLabels(text: string, short: ValueHolders, markOf: (id: string) => string): MarkedSpan[] {
  if (short.isEmpty) return [];
  const labels = Array.from(text.matchAll(secretLabelPattern), ({ 0: label, index }) => ({
    start: index,
    end: index + label.length,
  }));
  const decided = new Map<number, MarkedSpan>();
  labels.forEach(({ end: labelEnd }, index) => {
    let last = index + 1;
    while ((labels[last]?.start ?? Number.POSITIVE_INFINITY) < labelEnd + labelWindow) last++;
    const place = valueAfterLabel(text, labelEnd, labels.slice(index + 1, last));
    if (!place || (decided.get(place.start)?.mark ?? genericMark) !== genericMark) return;
    const { start, direct } = place;
    const found = shortValueAt(text, start, short);
    if (!found) return;
    lineGoesOn.lastIndex = found.end;
    const mark = direct && !lineGoesOn.test(text) ? markOf(found.id) : genericMark;
    decided.set(start, { start, end: found.end, mark });
  });
  return [...decided.values()];
}

function shortValueAt(text: string, start: number, short: ValueHolders): { id: string; end: number } | undefined {
  if (/[\p{L}\p{N}]/u.test(text.charAt(start - 1))) return undefined;
  for (let length = minValueChars - 1; length >= minShortChars; length--) {
    const read = readSpelled(text, start, length, shortSpelling);
    const id = read && short.holderOf(read.value);
    if (read && id !== undefined && !wordGoesOn.test(text.slice(read.end, read.end + 2))) return { id, end: read.end };
  }
  return undefined;
}

/**
 * Where the value of a label begins: on its line, or on the next when the label's line ends in ":" or "=".
 * `direct` says that nothing but filler stands between the two. `labels` are the labels that follow.
 */
function valueAfterLabel(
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
