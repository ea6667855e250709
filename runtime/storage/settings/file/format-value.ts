import { isPlainObject } from '../../../../common/json.ts';

const maxCompactLength = 100;

/** On one line when that is short; else over several, which continue at `indent`. */
export function formatValue(value: unknown, indent: string): string {
  const compact = compactValue(value);
  if (compact.length <= maxCompactLength) return compact;
  return JSON.stringify(value, null, 2).replaceAll('\n', `\n${indent}`);
}

export function compactValue(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(compactValue).join(', ')}]`;
  if (!isPlainObject(value)) return JSON.stringify(value ?? null);
  const members = Object.entries(value)
    .filter(([, member]) => member !== undefined)
    .map(([name, member]) => `${JSON.stringify(name)}: ${compactValue(member)}`);
  return members.length === 0 ? '{}' : `{ ${members.join(', ')} }`;
}
