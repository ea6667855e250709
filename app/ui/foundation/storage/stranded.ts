// Unsent texts whose chats are gone, or cannot be told any more. None is sent by itself: the person takes them from here.

import { signal } from '@preact/signals';
import { asObject, asObjects, asText } from '../../../../common/json.ts';
import { type LocalKey, readLocalJson, writeLocal } from './local-store.ts';

export const strandedKey: LocalKey = 'ot.stranded';

export const strandedTexts = signal(read());

export function strand(record: unknown): void {
  const text = unsentText(record);
  if (text) keep([...new Set([...read(), text])]);
}

export function dropStranded(): void {
  keep([]);
}

/** The words and the files' names of a line or a draft, or what a press was on. */
export function unsentText(record: unknown): string {
  const { text, body, attachments, params, draft, title } = asObject(record);
  const files = asObjects(attachments).map(({ name }) => asText(name));
  const words =
    asText(text) || asText(body) || asText(asObject(draft).text) || asText(asObject(params).body) || asText(title);
  return [words, ...files].filter(Boolean).join('\n').trim();
}

function keep(texts: string[]): void {
  writeLocal(strandedKey, texts.length > 0 ? JSON.stringify(texts) : undefined);
  strandedTexts.value = texts;
}

function read(): string[] {
  const stored = readLocalJson(strandedKey);
  return Array.isArray(stored) ? stored.filter((text) => typeof text === 'string') : [];
}
