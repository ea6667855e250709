import { jsonObject, toJson } from '../../../common/columns.ts';
import { companyRoomId } from '../../../common/ids.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { chatOrigin } from '../../../common/origin.ts';
import type { ChatSettings } from '../../../common/records/conversation.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import type { CompanyPcs } from '../../devices/company-pcs.ts';
import type { PeerHandler } from '../../devices/link/peer-method-roles.ts';

// Every company has a company room of the same id, a member's own too. Towards members the company's goes by another.
const roomForMembers = 'ch_employers_company_room';

/** These carry records, which are put into the other's words one by one. */
const carryRecords: readonly string[] = ['sync.have', 'sync.units', 'sync.seen', 'sync.lists', 'sync.digest'];

type Pcs = Pick<CompanyPcs, 'store' | 'memberAt' | 'isMembers'>;

/**
 * Whatever else a PC of the company and a member's tell each other: the company's says it in the member's words, and hears it
 * in its own.
 */
export async function callInWords<Answer>(
  pcs: Pcs,
  pcId: string,
  method: string,
  params: unknown,
  call: (params: unknown) => Promise<Answer>,
): Promise<Answer> {
  if (!isToldToMember(pcs, pcId, method)) return call(params);
  return withRoomIn(await call(withRoomIn(params, companyRoomId, roomForMembers)), roomForMembers, companyRoomId);
}

/** The same for what that PC asks. */
export function answerInWords(pcs: Pcs, pcId: string, method: string, handler: PeerHandler): PeerHandler {
  if (!isToldToMember(pcs, pcId, method)) return handler;
  return async (params, ...caller) =>
    withRoomIn(
      await handler(withRoomIn(params, roomForMembers, companyRoomId), ...caller),
      companyRoomId,
      roomForMembers,
    );
}

function isToldToMember(pcs: Pcs, pcId: string, method: string): boolean {
  const pc = carryRecords.includes(method) ? undefined : pcs.store.get(pcId);
  return pc?.kind === 'pc' && pcs.memberAt(pc) !== undefined && !pcs.isMembers();
}

/** Chats are named in fields, in lists, and as the keys of what is told of each. */
function withRoomIn<Told>(told: Told, from: string, to: string): Told {
  const renamed = (value: unknown): unknown => {
    if (value === from) return to;
    if (Array.isArray(value)) return value.map(renamed);
    if (!isPlainObject(value) || ArrayBuffer.isView(value)) return value;
    return Object.fromEntries(Object.entries(value).map(([key, field]) => [key === from ? to : key, renamed(field)]));
  };
  return renamed(told) as Told;
}

/** A member's phone has the company room by the other name: it asks by that, and is answered so. */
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
