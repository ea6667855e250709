import { asObject, isPlainObject } from '../../../../common/json.ts';
import type { EarlierEntry } from './earlier-entry.ts';
import type { OutboxEntry } from './outbox-entry.ts';
import type { StoredPress } from './stored-press.ts';

/** What waits for the runtime: all that the person does goes out in its order. */
export type StoredEntry = OutboxEntry | EarlierEntry | StoredPress;

export function isStoredEntry(value: unknown): value is StoredEntry {
  const { id, at, call, conversationId, params, draft, body, text, attachments, mentions } = asObject(value);
  if (typeof id !== 'string' || typeof at !== 'number') return false;
  if (isPlainObject(call)) return true;
  if (typeof conversationId !== 'string') return false;
  if (params !== undefined) return isPlainObject(params) && isPlainObject(draft);
  return typeof body === 'string' && typeof text === 'string' && Array.isArray(attachments) && Array.isArray(mentions);
}
