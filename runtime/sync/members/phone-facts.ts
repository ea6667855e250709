import { withoutOwn } from '../../../common/chats/own-in-chat.ts';
import { jsonObject, toJson } from '../../../common/columns.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { ChatSettings } from '../../../common/records/conversation.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import type { Services } from '../../services.ts';

/** Raised when phones are told more with a record than before: each then takes all records once more. */
export const phoneForm = 2;

const factsOfChat = `SELECT last_message_at, EXISTS (SELECT 1 FROM tasks WHERE id = chat.id) AS is_task_room
  FROM conversations chat WHERE id = ?`;

/**
 * What this PC knows of a record by others that a phone lacks or lets go: how old a chat's last line is, whether the chat is a
 * task's room, and on a member's PC whether the record is the company's. The phone's page reads them as columns. Of a chat's
 * settings it sees no more than any other page.
 * `id`: the record's own here, as a member's phone has the company room by another.
 */
export function withPhoneFacts({ db, kv }: Pick<Services, 'db' | 'kv'>, unit: SyncUnitWire, id: string): SyncUnitWire {
  const { k, s } = unit;
  if (!s || !['conversations', 'tasks', 'agents'].includes(k)) return unit;
  const isChat = k === 'conversations';
  const settings = isChat && { settings: toJson(withoutOwn(jsonObject<ChatSettings>(s.settings) ?? {})) };
  const facts = isChat ? db.get<JsonObject>(factsOfChat, [id]) : undefined;
  // A task's room has the task's id.
  const isCompanys = [k, ...(isChat ? ['tasks'] : [])].some((kind) => kv.has('sync.origin', `${kind}/${id}`));
  return { ...unit, s: { ...s, ...settings, ...facts, ...(isCompanys && { of_company: 1 }) } };
}
