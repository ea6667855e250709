// Unsent texts whose chats are gone, or cannot be told any more. None is sent by itself: the person takes them from here.

import { signal } from '@preact/signals';
import { type LocalKey, readLocalJson, writeLocal } from './local-store.ts';
import { unsentText } from './moved-records.ts';

export const strandedKey: LocalKey = 'ot.stranded';

export const strandedTexts = signal(read());

export function strand(record: unknown): void {
  const text = unsentText(record);
  if (text) keep([...new Set([...read(), text])]);
}

export function dropStranded(): void {
  keep([]);
}

function keep(texts: string[]): void {
  writeLocal(strandedKey, texts.length > 0 ? JSON.stringify(texts) : undefined);
  strandedTexts.value = texts;
}

function read(): string[] {
  const stored = readLocalJson(strandedKey);
  return Array.isArray(stored) ? stored.filter((text) => typeof text === 'string') : [];
}
