import { newId } from '../../../../common/ids.ts';
import type { NamedValue } from '../../../../common/secrets/parse-secrets-text.ts';
import { parseSecretsText } from '../../../../common/secrets/parse-secrets-text.ts';

export interface SecretRow extends NamedValue {
  id: string;
}

export function secretRow(pair: NamedValue = { name: '', value: '' }): SecretRow {
  return { id: newId('req'), ...pair };
}

function isBlankRow({ name, value }: SecretRow): boolean {
  return !name && !value;
}

/** The rows end with exactly one blank row. */
export function tidyRows(rows: readonly SecretRow[]): SecretRow[] {
  const used = rows.findLastIndex((row) => !isBlankRow(row)) + 1;
  return [...rows.slice(0, used), rows[used] ?? secretRow()];
}

/** Nothing for an ordinary paste. A single pair in a value field is one: many keys end in "=". */
export function splitPastedRows(
  rows: readonly SecretRow[],
  index: number,
  column: keyof NamedValue,
  pasted: string,
): SecretRow[] | undefined {
  const pairs = parseSecretsText(pasted);
  if (!pairs || (column === 'value' && pairs.length < 2)) return undefined;
  const kept = rows.slice(index, index + 1).filter((row) => !isBlankRow(row));
  return tidyRows(rows.toSpliced(index, 1, ...kept, ...pairs.map((pair) => secretRow(pair))));
}

export function readyRows(rows: readonly SecretRow[], namesNeeded: boolean): { ready: SecretRow[]; reason?: string } {
  const ready = rows.filter(({ value }) => value.trim());
  if (ready.length === 0) return { ready, reason: namesNeeded ? 'Enter a name and a value' : 'Enter the value' };
  const unnamed = namesNeeded && ready.some(({ name }) => !name.trim());
  return { ready, reason: unnamed ? 'Give every value a name' : undefined };
}
