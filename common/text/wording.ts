import { brief } from './cut-text.ts';

type Piece = string | false | undefined;

/** Absent and empty pieces are left out. */
export function joined(separator: string, pieces: readonly Piece[]): string {
  return pieces.filter(Boolean).join(separator);
}

export function asLines(pieces: readonly Piece[]): string {
  return joined('\n', pieces);
}

export function dotted(pieces: readonly Piece[]): string {
  return joined(' · ', pieces);
}

/** A heading with its lines; empty without any. */
export function section(heading: string, lines: readonly string[]): string {
  return lines.length > 0 ? [heading, ...lines].join('\n') : '';
}

export function quoted(text: string, max: number): string {
  return `"${brief(text, max)}"`;
}
