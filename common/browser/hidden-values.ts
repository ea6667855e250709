import { attempt } from '../attempt.ts';
import { oneLine } from '../text/cut-text.ts';
import { escapeRegExp } from '../text/escape.ts';

const hidden = '[hidden field value]';
const longestValue = 2000;
const longValue = 8;
const longestBeginning = 64;
/** A page may claim any number, and the pattern for them is slow to make. */
const mostGrown = 20;
const mostValues = 256;
const mostCharacters = 16_384;

/** What stands in secret fields, kept out of all that an agent reads. */
export class HiddenValues {
  readonly #values = new Set<string>();
  readonly #stored = new Set<string>();
  #characters = 0;
  /** What stands in the field in which somebody types. */
  #typed = '';
  /** It is known only as a step on the way to what they type. */
  #passing = false;
  /** Came letter by letter, and a page may have told of each. */
  readonly #grown = new Set<string>();
  #pattern?: RegExp;
  #words?: RegExp;
  #beginnings?: RegExp;

  get isEmpty(): boolean {
    return this.#values.size === 0;
  }

  get values(): string[] {
    return [...this.#values];
  }

  /** `typing`: the values replace what was told of their field a moment before. */
  learn(values: readonly unknown[], typing = false): void {
    for (const value of values.slice(0, mostValues).flatMap(piecesOf)) {
      if (typing && this.#typed.startsWith(value)) {
        // Letters were taken back; what stood there may be a value of its own.
        this.#passing &&= this.#typed === value;
        this.#typed = value;
        continue;
      }
      if (typing && this.#passing && value.startsWith(this.#typed)) this.#drop(this.#typed);
      const isNew = !this.#values.has(value);
      this.#add(value);
      this.#typed = typing ? value : '';
      this.#passing = typing && isNew;
      if (!typing || this.#grown.has(value)) continue;
      this.#grown.add(value);
      this.#beginnings = undefined;
    }
  }

  redact(text: string): string {
    if (!text) return text;
    if (this.#values.size === 0) return text;
    this.#pattern ??= patternOf(this.#values);
    return text.replace(this.#pattern, hidden);
  }

  /** For an outline of a page, where a short value may be part of any word: it is hidden only by itself. */
  redactWords(text: string): string {
    if (!text || this.#values.size === 0) return text;
    this.#words ??= patternOf(this.#values, longValue - 1);
    return text.replace(this.#words, hidden);
  }

  /** For a page's log, which may hold every state of a field while somebody typed in it. */
  redactLog(text: string): string {
    const shown = this.redact(text);
    if (this.#grown.size === 0) return shown;
    this.#beginnings ??= new RegExp([...this.#grown].slice(-mostGrown).map(beginningsOf).join('|'), 'gu');
    return shown.replace(this.#beginnings, hidden);
  }

  /** A stored secret that was filled in: it stays hidden however short it is, and in whatever field it stands. */
  learnStored(value: string): void {
    for (const piece of piecesOf(value)) this.#stored.add(piece);
    this.learn([value]);
  }

  /** For an outline of a page, where a short value may be part of any word, and which stays of use when all is hidden. */
  redactLong(text: string): string {
    const long = [...this.#values].filter((value) => value.length >= longValue || this.#stored.has(value));
    return long.length > 0 ? text.replace(patternOf(new Set(long)), hidden) : text;
  }

  /** A page may claim any number: the oldest make room, but for those of the vault. */
  #add(value: string): void {
    if (this.#values.delete(value)) {
      this.#values.add(value);
      return;
    }
    const fits = () => this.#values.size < mostValues && this.#characters + value.length <= mostCharacters;
    for (const old of this.#values) if (!fits() && !this.#stored.has(old)) this.#drop(old);
    if (!fits() && !this.#stored.has(value)) return;
    this.#values.add(value);
    this.#characters += value.length;
    this.#changed();
  }

  #drop(value: string): void {
    this.#grown.delete(value);
    if (this.#values.delete(value)) this.#characters -= value.length;
    this.#changed();
  }

  /** The patterns are slow to make. */
  #changed(): void {
    this.#pattern = undefined;
    this.#words = undefined;
    this.#beginnings = undefined;
  }
}

/** Its first letters, three at least, where they stand by themselves. */
function beginningsOf(value: string): string {
  const letters = [...value].slice(0, longestBeginning).map((letter) => {
    const spellings = new Set([letter, ...inAddresses(letter)].filter(Boolean).map(escapeRegExp));
    return spellings.size === 1 ? escapeRegExp(letter) : `(?:${[...spellings].join('|')})`;
  });
  const more = letters.slice(3).reduceRight((rest, letter) => `(?:${letter}${rest})?`, '');
  return `(?<![\\p{L}\\p{N}])${letters.slice(0, 3).join('')}${more}(?![\\p{L}\\p{N}])`;
}

/** A long value, such as a key of many lines, is known by each of them. */
function piecesOf(value: unknown): string[] {
  if (typeof value !== 'string' || !value) return [];
  return value.length <= longestValue ? [value] : (value.slice(0, mostCharacters).match(/[^\r\n]{8,500}/g) ?? []);
}

/** Up to `shortest` letters, a month or a code stands in many words and numbers, so it counts only by itself. */
function patternOf(values: ReadonlySet<string>, shortest = 2): RegExp {
  const spellings = new Set([...values].flatMap(spellingsOf).filter(Boolean));
  const longestFirst = [...spellings].sort((a, b) => b.length - a.length);
  return new RegExp(longestFirst.map((spelling) => asPattern(spelling, shortest)).join('|'), 'gu');
}

function asPattern(spelling: string, shortest: number): string {
  const pattern = escapeRegExp(spelling);
  return spelling.length > shortest ? pattern : `(?<![\\p{L}\\p{N}])${pattern}(?![\\p{L}\\p{N}])`;
}

function spellingsOf(value: string): string[] {
  const digits = value.replace(/[ .\u00a0\u202f-]/g, '');
  const groups = digits.match(/.{1,4}/g) ?? [];
  const card = /^\d{12,19}$/.test(digits) ? [digits, groups.join(' '), groups.join('-')] : [];
  // A page shows several blanks as one, and may show all letters as capitals.
  const shown = [oneLine(value), ...(value.length < longValue ? [] : [value.toUpperCase(), value.toLowerCase()])];
  return [value, JSON.stringify(value).slice(1, -1), ...shown, ...inAddresses(value), ...card];
}

function inAddresses(value: string): string[] {
  if (/^[\w-]*$/.test(value)) return [];
  // Half a surrogate pair cannot stand in an address.
  const encoded = attempt(() => encodeURIComponent(value)) ?? '';
  const withPlus = encoded.replaceAll('%20', '+');
  const strict = withPlus.replace(/[!'()~]/g, (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`);
  // A browser leaves more letters as they are, and others of them in a path.
  const typed = ['http://a/?', 'http://a/'].map((start) => {
    return attempt(() => new URL(start + value).href.slice(start.length)) ?? '';
  });
  return [encoded, withPlus, strict, ...typed];
}
