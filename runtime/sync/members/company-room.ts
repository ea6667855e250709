import { jsonObject, toJson } from '../../../common/columns.ts';
import { companyRoomId } from '../../../common/ids.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { chatOrigin } from '../../../common/origin.ts';
import type { ChatSettings } from '../../../common/records/conversation.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';

// Every company has a company room of the same id, a member's own too. Towards members the company's goes by another.
const roomForMembers = 'ch_employers_company_room';

export function chatForMembers(chatId: string): string {
  return chatId === companyRoomId ? roomForMembers : chatId;
}

/** A member's devices have the company room by the other name: they ask by that, and are answered so. */
export async function askedByMember(params: unknown, ask: (params: unknown) => unknown): Promise<unknown> {
  const answer = await ask(withIds(params, roomForMembers, companyRoomId));
  if (!isPlainObject(params) || ![params.id, params.conversationId].includes(roomForMembers)) return answer;
  const named = (value: unknown) => withIds(value, companyRoomId, roomForMembers);
  return Array.isArray(answer) ? answer.map(named) : named(answer);
}

function withIds(value: unknown, from: string, to: string): unknown {
  if (!isPlainObject(value)) return value;
  const { id, conversationId, from: line } = value;
  return {
    ...value,
    ...(id === from && { id: to }),
    ...(conversationId === from && { conversationId: to }),
    // The line that a task is made from.
    ...(isPlainObject(line) && line.chat === from && { from: { ...line, chat: to } }),
  };
}

export function withRoomForMembers(unit: SyncUnitWire): SyncUnitWire {
  return withRoom(unit, companyRoomId, roomForMembers);
}

/** Nothing for what lies in the member's own company room. */
export function withRoomOfCompany(unit: SyncUnitWire): SyncUnitWire | undefined {
  const isOwn = [unit.id, unit.s?.conversation_id].includes(companyRoomId);
  return isOwn ? undefined : withRoom(unit, roomForMembers, companyRoomId);
}

function withRoom(unit: SyncUnitWire, from: string, to: string): SyncUnitWire {
  const { k, s } = unit;
  if (k === 'conversations') return { ...unit, id: unit.id === from ? to : unit.id, s: s && chatRow(s, from, to) };
  if (!s || (k !== 'messages' && k !== 'tasks')) return unit;
  const source = s.source === chatOrigin(from).source ? { source: chatOrigin(to).source } : {};
  return { ...unit, s: { ...s, ...(s.conversation_id === from && { conversation_id: to }), ...source } };
}

function chatRow(row: JsonObject, from: string, to: string): JsonObject {
  const settings = jsonObject<ChatSettings>(row.settings);
  return {
    ...row,
    ...(row.id === from && { id: to }),
    ...(settings?.parentId === from && { settings: toJson({ ...settings, parentId: to }) }),
  };
}
