import type { JsonObject } from '../../json.ts';
import { closingQuotes, LenientJsonError, maxDepth, unsafeKeys } from './dialect.ts';

const smartQuotes = /[“”„″]/g;

/** The values that stand one after another in a text. Throws `LenientJsonError`. */
export function parseLenientJson(written: string): unknown[] {
  const text = written.replace(/^\ufeff/, '');
  try {
    return readLenientValues(text);
  } catch (firstError) {
    const straightened = text.replace(smartQuotes, '"');
    if (straightened === text) throw firstError;
    try {
      return readLenientValues(straightened);
    } catch {
      throw firstError;
    }
  }
}

function readLenientValues(text: string): unknown[] {
  const reader = new LenientJsonReader(text);
  if (!reader.peek()) throw new LenientJsonError('empty block', 0);
  const values = [reader.value()];
  while (reader.peek(',;')) values.push(reader.value());
  return values;
}

const blankOrLineComment = /[ \t\n\r\u00a0]+|(?:\/\/|#)[^\n]*/y;
const word = /[\w$][\w$-]*/y;
const wordStart = /[A-Za-z_$]/;
const numberStart = /[-+.\d]/;
const unsignedNumber = /0x[\da-f]+|(?:\d[\d_]*(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?/iy;
const fourHexDigits = /[\da-f]{4}/iy;

const literals = new Map(
  Object.entries({
    true: true,
    True: true,
    false: false,
    False: false,
    null: null,
    None: null,
    undefined: null,
    nil: null,
  }),
);
const escapes = new Map(Object.entries({ n: '\n', t: '\t', r: '\r', b: '\b', f: '\f', 0: '\0', '\n': '' }));

/** JSON as language models write it: comments, any quotes, bare keys, missing and extra commas. */
class LenientJsonReader {
  private at = 0;

  constructor(private readonly text: string) {}

  /** The next character after blanks, comments and any of the `separators`; empty at the end of the text. */
  peek(separators = ''): string {
    for (;;) {
      if (this.take(blankOrLineComment)) continue;
      const next = this.text.charAt(this.at);
      if (this.text.startsWith('/*', this.at)) this.skipBlockComment();
      else if (next && separators.includes(next)) this.at++;
      else return next;
    }
  }

  value(depth = 0): unknown {
    if (depth > maxDepth) this.fail('nesting too deep');
    const next = this.peek();
    if (!next) this.fail('unexpected end (block cut off?)');
    if (next === '{') return this.object(depth);
    if (next === '[') return this.list(depth);
    if (numberStart.test(next)) return this.number();
    if (wordStart.test(next)) return this.literal();
    return this.string() ?? this.fail(`unexpected "${next}"`);
  }

  private object(depth: number): JsonObject {
    const object: JsonObject = {};
    this.at++;
    while (!this.closes('}')) {
      const key = this.string() ?? this.take(word) ?? this.fail(`unexpected "${this.peek()}" where a key was expected`);
      if (this.peek() !== ':' && this.peek() !== '=') this.fail(`missing ":" after "${key}"`);
      this.at++;
      const value = this.value(depth + 1);
      if (!unsafeKeys.has(key)) object[key] = value;
      this.expectAfterEntry('}', wordStart);
    }
    return object;
  }

  private list(depth: number): unknown[] {
    const list: unknown[] = [];
    this.at++;
    while (!this.closes(']')) {
      list.push(this.value(depth + 1));
      this.expectAfterEntry(']', /[{[]/);
    }
    return list;
  }

  private closes(bracket: string): boolean {
    const next = this.peek(',');
    if (!next) this.fail(`missing "${bracket}"`);
    if (next === bracket) this.at++;
    return next === bracket;
  }

  /** The comma may be left out where the next entry plainly begins. */
  private expectAfterEntry(bracket: string, entryStart: RegExp): void {
    const next = this.peek();
    if (!next || next === ',' || next === bracket || closingQuotes.has(next) || entryStart.test(next)) return;
    this.fail(`expected "," or "${bracket}" but found "${next}"`);
  }

  /** Nothing when no quote stands here. */
  private string(): string | undefined {
    const closers = closingQuotes.get(this.text.charAt(this.at));
    if (!closers) return undefined;
    this.at++;
    let string = '';
    for (let char = this.stringChar(); !closers.includes(char); char = this.stringChar()) {
      string += char === '\\' ? this.escaped() : char;
    }
    return string;
  }

  private stringChar(): string {
    return this.at < this.text.length ? this.text.charAt(this.at++) : this.fail('unclosed string');
  }

  private escaped(): string {
    if (this.take(/\r\n?/y)) return '';
    const char = this.stringChar();
    if (char !== 'u') return escapes.get(char) ?? char;
    return String.fromCharCode(Number.parseInt(this.take(fourHexDigits) ?? this.fail('bad \\u escape'), 16));
  }

  private number(): number {
    const start = this.at;
    const sign = this.take(/[+-]/y) === '-' ? -1 : 1;
    const number = sign * Number(this.take(unsignedNumber)?.replaceAll('_', ''));
    return Number.isFinite(number) ? number : this.fail('bad number', start);
  }

  private literal(): boolean | null {
    const start = this.at;
    const written = this.take(word) ?? '';
    const value = literals.get(written);
    return value === undefined ? this.fail(`unquoted text "${written.slice(0, 20)}"`, start) : value;
  }

  private skipBlockComment(): void {
    const end = this.text.indexOf('*/', this.at + 2);
    if (end < 0) this.fail('unclosed comment');
    this.at = end + 2;
  }

  /** Passes over what a sticky pattern matches here. */
  private take(pattern: RegExp): string | undefined {
    pattern.lastIndex = this.at;
    const found = pattern.exec(this.text)?.[0];
    this.at += found?.length ?? 0;
    return found;
  }

  private fail(what: string, at = this.at): never {
    throw new LenientJsonError(`${what} at position ${at}`, at);
  }
}
