import { replaceSpans, type Span } from '../../../../common/redaction/replace-spans.ts';
import { secretHandle } from '../../../../common/secrets/secret-handles.ts';
import { shortAfterLabels } from './short-values.ts';
import {
  compactValue,
  encodedSpelling,
  encodedWithin,
  exactSpelling,
  looseSpelling,
  minShortChars,
  minValueChars,
  setupKeySpelling,
  valueVariants,
} from './spelling.ts';
import { ValueHolders } from './value-holders.ts';
import { longestMatches, ValueIndex } from './value-index.ts';

const markPattern = /secret:\/\/([\w-]{1,128})|‹secret:[\w-]+›/g;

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
