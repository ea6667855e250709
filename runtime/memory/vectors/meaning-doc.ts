import { firstChars } from '../../../common/text/cut-text.ts';
import { sha256Hex } from '../../storage/devices/encodings.ts';

const maxDocChars = 1800;

/** A text that is to have a vector. `stored` is asked only when the store lacks this version. */
export interface MeaningDoc {
  key: string;
  version: number;
  stored?(): { key: string; path: string; version: number; text: string; lines?: [number, number] };
}

export function meaningDoc(key: string, path: string, text: string): MeaningDoc {
  const version = textVersion(text);
  return { key, version, stored: () => ({ key, path, version, text }) };
}

export function textVersion(text: string): number {
  return Number.parseInt(sha256Hex(text).slice(0, 12), 16);
}

/** A long note is known by its title and description. */
export function noteDocText(title: string, description = '', body = ''): string {
  const whole = `${title}\n${description}\n${body}`.trim();
  return whole.length <= maxDocChars ? whole : firstChars(`${title}\n${description}`, maxDocChars).trim();
}
