import type { ImapChunk } from './read-response.ts';

/** An atom or quoted text, a literal, NIL, or a list of these. */
export type ImapValue = string | Buffer | null | ImapValue[];

const maxDepth = 64;
const literalMark = /^~?\{\d{1,10}\+?\}$/;

/** The values of a response from a place in its first line on. Whatever is broken ends with its line. */
export function parseImapList(chunks: readonly ImapChunk[], from = 0): ImapValue[] {
  return new ListParser(chunks, from).list(0);
}

class ListParser {
  #chunk = 0;
  #line: string;

  constructor(
    private readonly chunks: readonly ImapChunk[],
    private at: number,
  ) {
    this.#line = this.#textAt(0);
  }

  list(depth: number): ImapValue[] {
    const values: ImapValue[] = [];
    while (this.at < this.#line.length) {
      const next = this.#line[this.at];
      if (next === ' ') this.at++;
      else if (next === ')') {
        this.at++;
        if (depth > 0) break;
      } else if (next === '(') {
        this.at++;
        // Deeper than any real answer: the list stays empty and its values go into this one.
        values.push(depth < maxDepth ? this.list(depth + 1) : []);
      } else if (next === '"') values.push(this.#quoted());
      else values.push(this.#literal() ?? this.#atom());
    }
    return values;
  }

  #quoted(): string {
    const pieces: string[] = [];
    for (let from = ++this.at; ; ) {
      const end = this.#nextMark();
      pieces.push(this.#line.slice(from, end));
      this.at = end + 1;
      if (this.#line[end] !== '\\') return pieces.join('');
      from = this.at++;
    }
  }

  /** The next quote or backslash, or the end of the line. */
  #nextMark(): number {
    let at = this.at;
    while (at < this.#line.length && this.#line[at] !== '"' && this.#line[at] !== '\\') at++;
    return at;
  }

  #literal(): Buffer | undefined {
    const bytes = this.chunks[this.#chunk + 1];
    if (!(bytes instanceof Buffer) || this.#line.length - this.at > 14) return undefined;
    if (!literalMark.test(this.#line.slice(this.at))) return undefined;
    this.#chunk += 2;
    this.#line = this.#textAt(this.#chunk);
    this.at = 0;
    return bytes;
  }

  /** "BODY[HEADER.FIELDS (FROM TO)]" is one atom. */
  #atom(): string | null {
    const from = this.at;
    for (let depth = 0; this.at < this.#line.length; this.at++) {
      const next = this.#line[this.at];
      if (next === '[') depth++;
      else if (next === ']') depth = Math.max(0, depth - 1);
      else if (depth === 0 && (next === ' ' || next === '(' || next === ')')) break;
    }
    const atom = this.#line.slice(from, this.at);
    return /^nil$/i.test(atom) ? null : atom;
  }

  #textAt(index: number): string {
    const chunk = this.chunks[index];
    return typeof chunk === 'string' ? chunk : '';
  }
}
