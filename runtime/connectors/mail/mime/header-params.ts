import { decodeCharset } from '../../../../machine/decode-charset.ts';
import { decodeWords } from './encoded-words.ts';

export interface HeaderParams {
  /** In lower case. */
  value: string;
  params: ReadonlyMap<string, string>;
}

interface Piece {
  order: number;
  isEncoded: boolean;
  text: string;
}

const maxPieces = 1000;

/** A value such as `text/plain; charset="utf-8"`. */
export function parseParams(header = ''): HeaderParams {
  const [value = '', ...rest] = splitAtSemicolons(header);
  const params = new Map<string, string>();
  const split = new Map<string, Piece[]>();
  for (const param of rest.slice(0, maxPieces)) {
    const equals = param.indexOf('=');
    if (equals < 0) continue;
    const name = param.slice(0, equals).trim().toLowerCase();
    const text = unquoted(param.slice(equals + 1).trim());
    const [, base, order = '0', mark] = /^([^*]+)\*(\d{1,6})?(\*?)$/.exec(name) ?? [];
    if (!base) {
      if (!params.has(name)) params.set(name, decodeWords(text));
      continue;
    }
    const isEncoded = Boolean(mark) || name === `${base}*`;
    const piece = { order: Number(order), isEncoded, text };
    const pieces = split.get(base);
    if (pieces) pieces.push(piece);
    else split.set(base, [piece]);
  }
  for (const [name, pieces] of split) params.set(name, joined(pieces));
  return { value: value.trim().toLowerCase(), params };
}

/** A value of RFC 2231, which came in pieces or with a charset of its own. */
function joined(pieces: Piece[]): string {
  const [first, ...rest] = pieces.toSorted((a, b) => a.order - b.order);
  const [, charset, text] = (first?.isEncoded && /^([^']*)'[^']*'(.*)$/s.exec(first.text)) || [];
  const start = first ? [{ ...first, text: text ?? first.text }] : [];
  const bytes = [...start, ...rest].map((piece) =>
    piece.isEncoded ? percentDecoded(piece.text) : Buffer.from(piece.text),
  );
  return decodeCharset(Buffer.concat(bytes), charset).replace(/[\u0000-\u001f\u007f]+/g, ' ');
}

function percentDecoded(text: string): Buffer {
  const bytes = Buffer.from(text).toString('latin1');
  const decoded = bytes.replace(/%([\da-f]{2})/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)));
  return Buffer.from(decoded, 'latin1');
}

function splitAtSemicolons(text: string): string[] {
  const pieces: string[] = [];
  let isQuoted = false;
  let from = 0;
  for (let at = 0; at < text.length; at++) {
    const char = text[at];
    if (char === '"' && text[at - 1] !== '\\') isQuoted = !isQuoted;
    else if (char === ';' && !isQuoted) {
      pieces.push(text.slice(from, at));
      from = at + 1;
    }
  }
  return [...pieces, text.slice(from)];
}

function unquoted(text: string): string {
  return text.startsWith('"') ? text.replace(/^"|"$/g, '').replace(/\\(.)/gs, '$1') : text;
}
