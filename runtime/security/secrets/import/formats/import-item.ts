import { throwBadRequest } from '../../../../../common/errors.ts';
import type { SecretKind } from '../../../../../common/records/secret.ts';
import { oneLine } from '../../../../../common/text/cut-text.ts';

export const importRowLimit = 10_000;

interface ItemFacts {
  name?: string;
  url?: string;
  folder?: string;
  description?: string;
  tags?: string[];
  route?: string;
  /** What the file holds of this entry and the item does not, in words for the person. Unsaid, it is deleted with the file. */
  leftOut?: string[];
  /** Its name, folder or address is shorter than in the file. */
  shortened?: boolean;
}

export interface LoginItem extends ItemFacts {
  type: 'login';
  password: string;
  username?: string;
  totp?: string;
  notes?: string;
}

export interface CardItem extends ItemFacts {
  type: 'card';
  number: string;
  holder?: string;
  expiry?: string;
  cvc?: string;
  notes?: string;
}

export interface ValueItem extends ItemFacts {
  type: 'value';
  name: string;
  value: string;
  kind?: SecretKind;
}

export type ImportItem = LoginItem | CardItem | ValueItem;

export interface SkippedEntry {
  type: 'skipped';
  name: string;
  reason: string;
}

export type ReadEntry = ImportItem | SkippedEntry;

export function skippedEntry(name: string, reason: string): SkippedEntry {
  return { type: 'skipped', name: oneLine(name), reason };
}

export function checkEntryCount(count: number): void {
  if (count > importRowLimit) throwBadRequest(`The file has more than ${importRowLimit} entries.`);
}

export function cleanCell(value: unknown): string | undefined {
  return (typeof value === 'string' && value.replaceAll('\0', '').trim()) || undefined;
}
