import type { ImapValue } from './parse-list.ts';

export function imapText(value: ImapValue | undefined): string | undefined {
  if (value instanceof Buffer) return value.toString();
  return typeof value === 'string' ? value : undefined;
}

export function imapBytes(value: ImapValue | undefined): Buffer {
  return value instanceof Buffer ? value : Buffer.from(imapText(value) ?? '');
}

export function flagList(value: ImapValue | undefined): string[] {
  return listOf(value).flatMap((flag) => imapText(flag) || []);
}

export function listOf(value: ImapValue | undefined): ImapValue[] {
  return Array.isArray(value) ? value : [];
}
