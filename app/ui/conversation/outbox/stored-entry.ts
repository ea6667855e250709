import { asObject, isPlainObject } from '../../../../common/json.ts';
import type { Sent } from '../../../../common/methods/methods.ts';
import type { OutboxEntry } from './outbox-entry.ts';

/** The earlier form: the line as it was to be sent, and the composer as it stood. */
interface EarlierEntry extends Pick<OutboxEntry, 'id' | 'conversationId' | 'at'> {
  params: Partial<Pick<OutboxEntry, 'body' | 'attachments' | 'mentions' | 'speech' | 'marks'>> &
    Pick<Sent<'messages.send'>, 'priority' | 'silent'>;
  draft: Partial<Pick<OutboxEntry, 'text' | 'secrets' | 'level' | 'replyTo' | 'marks'>>;
}

export type StoredEntry = OutboxEntry | EarlierEntry;

export function isStoredEntry(value: unknown): value is StoredEntry {
  const { id, conversationId, at, params, draft, body, text, attachments, mentions } = asObject(value);
  if (typeof id !== 'string' || typeof conversationId !== 'string' || typeof at !== 'number') return false;
  if (params !== undefined) return isPlainObject(params) && isPlainObject(draft);
  return typeof body === 'string' && typeof text === 'string' && Array.isArray(attachments) && Array.isArray(mentions);
}

export function toOutboxEntry(stored: StoredEntry): OutboxEntry {
  if (!('params' in stored)) return stored;
  const { params, draft, ...head } = stored;
  const { body = '', attachments = [], mentions = [], speech, marks: sentMarks, silent, priority } = params;
  const { text = body, secrets, level = 'normal', replyTo, marks } = draft;
  const as = silent ? 'silent' : priority === 'important' ? 'important' : 'normal';
  return { ...head, text, secrets, level, replyTo, marks, body, attachments, mentions, speech, sentMarks, as };
}
