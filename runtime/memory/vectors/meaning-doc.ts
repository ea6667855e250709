import { firstChars } from '../../../common/text/cut-text.ts';
import { sha256Hex } from '../../../machine/encodings.ts';

const maxDocChars = 1800;

/** One stored text. Its version changes when its text does. */
export interface Piece {
  key: string;
  path: string;
  version: number;
  text: string;
  lines?: [from: number, to: number];
}

/** A text that is to have a vector. `stored` is asked only when the store lacks this version. */
export interface MeaningDoc {
  key: string;
  version: number;
  stored?(): Piece;
}

export function meaningDoc(key: string, path: string, text: string): MeaningDoc {
  const version = textVersion(text);
  return { key, version, stored: () => ({ key, path, version, text }) };
}

function textVersion(text: string): number {
  return Number.parseInt(sha256Hex(text).slice(0, 12), 16);
}

/** A long note is known by its title and description. */
export function noteDocText(title: string, description = '', body = ''): string {
  const whole = `${title}\n${description}\n${body}`.trim();
  return whole.length <= maxDocChars ? whole : firstChars(`${title}\n${description}`, maxDocChars).trim();
}

/** The prefix itself, what lies in it as a folder, or its numbered pieces as a file. */
export function isKeyUnder(key: string, prefix: string): boolean {
  if (!key.startsWith(prefix)) return false;
  const next = key[prefix.length];
  return next === undefined || next === '/' || /^#\d+$/.test(key.slice(prefix.length));
}
