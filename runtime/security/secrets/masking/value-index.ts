import type { Span } from '../../../../common/redaction/replace-spans.ts';
import { minValueChars, readSpelled, type Spelling } from './spelling.ts';
import { ValueHolders } from './value-holders.ts';

interface ValueMatch extends Span {
  id: string;
  /** Of the value, without the separators that split it. */
  length: number;
}

const headChars = minValueChars;
/** So much of a value may show before it is known for one. */
const startChars = 4;
const slotBits = 16;

/** Four bits a character, so that one has left the 32 bits after eight more. */
function roll(hash: number, code: number): number {
  return ((hash << 4) + Math.imul(code, 0x2c9277b5)) | 0;
}

function slotOf(hash: number): number {
  return Math.imul(hash, 0x9e3779b1) >>> (32 - slotBits);
}

function headHash(value: string): number {
  let hash = 0;
  for (let at = 0; at < headChars; at++) hash = roll(hash, value.charCodeAt(at));
  return hash;
}

/**
 * Finds values of eight or more characters in one pass over a text, however many there are. A rolling hash of the
 * last eight characters says where a value may begin and how long it would be; only there is the text looked up.
 */
export class ValueIndex extends ValueHolders {
  /** By the hash of a value's head: how many values there are of each length. */
  readonly #lengths = new Map<number, Map<number, number>>();
  /** Set where a head was ever added. It spares nearly all characters the look into the map. None before the first. */
  #sieve: Uint8Array | undefined;
  /** The values by their first characters. */
  readonly #starts = new Map<string, Set<string>>();
  #longest = 0;

  constructor(private readonly spelling: Spelling) {
    super();
  }

  override add(id: string, values: string[]): void {
    super.add(id, values);
    for (const value of values) {
      this.#count(value, 1);
      const start = value.slice(0, startChars);
      this.#starts.set(start, (this.#starts.get(start) ?? new Set()).add(value));
      this.#longest = Math.max(this.#longest, value.length);
    }
  }

  override remove(id: string): string[] {
    const values = super.remove(id);
    for (const value of values) {
      this.#count(value, -1);
      if (this.holderOf(value) === undefined) this.#starts.get(value.slice(0, startChars))?.delete(value);
    }
    return values;
  }

  /** Every occurrence in the order of the text, overlapping ones too. */
  matches(text: string): ValueMatch[] {
    const found: ValueMatch[] = [];
    const sieve = this.#sieve;
    if (this.isEmpty || !sieve) return found;
    const { separators, anyCase } = this.spelling;
    let hash = 0;
    for (let at = 0; at < text.length; at++) {
      const code = text.charCodeAt(at);
      if (separators[code] === 1) continue;
      hash = roll(hash, anyCase && code >= 97 && code <= 122 ? code - 32 : code);
      if (sieve[slotOf(hash)] === 1) this.#lookUp(text, at, hash, found);
    }
    return found;
  }

  /** Where the text ends with the beginning of a value; its length where it does not. */
  unfinishedFrom(text: string): number {
    const { separators, anyCase } = this.spelling;
    const places: number[] = [];
    for (let at = text.length - 1; at >= 0 && places.length < this.#longest; at--) {
      if (separators[text.charCodeAt(at)] !== 1) places.push(at);
    }
    places.reverse();
    const read = places.map((at) => text[at]).join('');
    const end = anyCase ? read.toUpperCase() : read;
    for (const [from, at] of places.entries()) {
      const values = this.#starts.get(end.slice(from, from + startChars));
      if (!values || end.length - from < startChars) continue;
      const rest = end.slice(from);
      for (const value of values) if (value.length > rest.length && value.startsWith(rest)) return at;
    }
    return text.length;
  }

  #lookUp(text: string, headEnd: number, hash: number, found: ValueMatch[]): void {
    const lengths = this.#lengths.get(hash);
    if (!lengths) return;
    let start = headEnd;
    for (let seen = 1; seen < headChars && start > 0; ) {
      if (this.spelling.separators[text.charCodeAt(--start)] !== 1) seen++;
    }
    for (const length of lengths.keys()) {
      const read = readSpelled(text, start, length, this.spelling);
      const id = read && this.holderOf(read.value);
      if (read && id !== undefined) found.push({ start, end: read.end, id, length });
    }
  }

  #count(value: string, change: 1 | -1): void {
    const hash = headHash(value);
    const lengths = this.#lengths.get(hash) ?? new Map<number, number>();
    const count = (lengths.get(value.length) ?? 0) + change;
    if (count > 0) lengths.set(value.length, count);
    else lengths.delete(value.length);
    if (lengths.size > 0) this.#lengths.set(hash, lengths);
    else this.#lengths.delete(hash);
    this.#sieve ??= new Uint8Array(1 << slotBits);
    this.#sieve[slotOf(hash)] = 1;
  }
}

/** Of matches that overlap, the longest value wins, and among equal ones the first. */
export function longestMatches(matches: ValueMatch[], textLength: number): ValueMatch[] {
  if (matches.length < 2) return matches;
  const claimed = new Uint8Array(textLength);
  return matches
    .toSorted((a, b) => b.length - a.length)
    .filter(({ start, end }) => {
      // What is claimed already is no shorter, so it cannot lie between two free ends.
      if (claimed[start] || claimed[end - 1]) return false;
      claimed.fill(1, start, end);
      return true;
    });
}
