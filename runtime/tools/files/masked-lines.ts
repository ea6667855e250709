import type { Services } from '../../services.ts';
import { maskText } from '../pipeline/masking.ts';

interface MaskedLines {
  total: number;
  /** From the wanted line on, and at least a window of them. */
  lines: string[];
}

/** Longer than any secret that a cut could halve. */
export const marginBytes = 256 * 1024;
const newline = 10;

/** With `cutBytes`, the text goes on beyond them, and its last line there is left out. */
export function maskedLines(services: Services, text: string, fromLine: number, cutBytes?: number): MaskedLines {
  const masked = maskText(services, text);
  const all = linesOf(cutBytes === undefined ? masked : Buffer.from(masked).subarray(0, cutBytes).toString());
  if (cutBytes !== undefined && all.length > 1) all.pop();
  return { total: all.length, lines: all.slice(fromLine - 1) };
}

/**
 * The same for a long UTF-8 text, of which only the surroundings of the window are decoded and masked. Nothing when
 * masking may take whole lines away, as those of a private key: then only the whole text tells which line is which.
 */
export function maskedLinesAround(
  services: Services,
  bytes: Buffer,
  fromLine: number,
  windowBytes: number,
): MaskedLines | undefined {
  if (bytes.includes('-----BEGIN ')) return undefined;
  let total = 1;
  let from = fromLine === 1 ? 0 : undefined;
  for (let at = 0; at < bytes.length - 1; at++) {
    if (bytes[at] === newline && ++total === fromLine) from = at + 1;
  }
  if (from === undefined) return { total, lines: [] };

  const start = from > marginBytes ? bytes.lastIndexOf(newline, from - marginBytes) + 1 : 0;
  const end = bytes.indexOf(newline, from + windowBytes + marginBytes);
  const decode = (upTo?: number) => new TextDecoder().decode(bytes.subarray(start, upTo));
  const [text, before] = [decode(end < 0 ? undefined : end + 1), decode(from)];
  const lines = linesOf(maskText(services, text));
  if (lines.length !== linesOf(text).length) return undefined;
  return { total, lines: lines.slice(before ? linesOf(before).length : 0) };
}

/** The lines of a text from a place at which one begins. What stands in front of it only helps to know secrets. */
export function linesAt(services: Services, text: string, from: number): string[] {
  const before = from > 0 ? linesOf(maskText(services, text.slice(0, from))).length : 0;
  return linesOf(maskText(services, text)).slice(before);
}

function linesOf(text: string): string[] {
  return text.split(/(?<=\n)/);
}
