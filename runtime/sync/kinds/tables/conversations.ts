import { type EachField, jsonList, jsonObject, toJson } from '../../../../common/columns.ts';
import { isCompanyRoom } from '../../../../common/ids.ts';
import { asNumber, asObjects, asText, type JsonObject } from '../../../../common/json.ts';
import type { ChatSettings, Conversation } from '../../../../common/records/conversation.ts';
import { parseStamp } from '../../../../common/stamps.ts';
import { quoted } from '../../../../common/text/wording.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { markCompanyRoom } from '../../../org/chats/company-room-settings.ts';
import { removeLikeElsewhere } from '../../../org/chats/remove-in-steps.ts';
import { seeToLeftElsewhere } from '../../../org/taken-away/left-chat.ts';
import type { Services } from '../../../services.ts';
import { ConversationStore } from '../../../storage/chats/conversation-store.ts';
import type { Database } from '../../../storage/database.ts';
import { SyncUnits } from '../../../storage/sync-units/sync-units.ts';
import { chatTitleOf } from '../../../visibility/chat-title-of.ts';
import { lineReceipts } from '../../line-receipts.ts';
import { SyncSeen } from '../../records/sync-seen.ts';
import { announceChat } from './announce-record.ts';
import { placeBeforeFirst } from './earlier-lines.ts';
import type { TableRules } from './table-kind.ts';
import { openedAnew, outlivesRemoval, sendThreadAgain } from './task-threads.ts';

/** A chat with its members. What each of them has read travels by itself. */
export function conversationRules(services: Services): TableRules {
  const { db } = services;
  const [chats, units] = [new ConversationStore(db), new SyncUnits(db)];

  /** Once the chat above it is removed, a sub-chat stands on top, whichever of the two comes first. */
  const placed = (row: JsonObject): JsonObject => {
    const { parentId, ...settings } = jsonObject<ChatSettings>(row.settings) ?? {};
    const isOrphan = parentId !== undefined && units.get('conversations', parentId)?.gone === true;
    return isOrphan ? { ...row, settings: toJson(settings) } : row;
  };

  return {
    staysRemoved: true,
    // The room of a task has the task's id, each time that it is opened.
    isMadeAnew: ({ created_at }, removedAt) => Number(created_at) > removedAt,
    has: (id) => chats.has(id),
    view: (row, id) => ({ ...row, members: chats.syncMembers(id) }),
    compared: (state) => ({ ...state, members: asObjects(state.members).map(({ read_id: _, ...member }) => member) }),
    outlives: (id, arrival) => {
      if (!outlivesRemoval(services, id, arrival)) return false;
      db.run('UPDATE conversations SET created_at = ? WHERE id = ?', [arrival.at + 1, id]);
      announceChat(services, id);
      sendThreadAgain(services, id);
      return true;
    },
    comesBack: (id) => units.get('tasks', id)?.gone === false,
    write: ({ id, state: { members, ...row }, existed, store }) => {
      const anew = existed ? openedAnew(services, id, row) : undefined;
      if (anew?.where === 'there') sendThreadAgain(services, id);
      const created_at = anew?.at ?? row.created_at;
      store(placed(markCompanyRoom({ ...row, created_at, id })), { last_seq: placeBeforeFirst(db, id) });
      const before = chats.members(id);
      const areMerged = mergeMembers(db, id, members);
      const isThere = new Set(chats.members(id).map(({ memberId }) => memberId));
      for (const { memberId } of before)
        if (!isThere.has(memberId)) seeToLeftElsewhere(services, { chatId: id, memberId });
      return areMerged || anew?.where === 'here' ? 'merged' : undefined;
    },
    drop: (id, { v }) => {
      const chat = chats.get(id);
      if (!chat || isCompanyRoom(id)) return;
      for (const subChatId of chats.subChatIds(id)) {
        db.run("UPDATE conversations SET settings = json_remove(settings, '$.parentId') WHERE id = ?", [subChatId]);
        services.chats.emitConversation(subChatId);
      }
      guarded(services.log, 'lines that nobody read not told of', () => tellUnread(services, chat, v), { id });
      removeLikeElsewhere(services, chat);
    },
  };
}

const linesLookedAt = 50;

/**
 * What this PC's person wrote here last had reached nobody when the chat was deleted on another PC, not even that one: it goes
 * with the chat. `removal`: the version by which it went.
 */
function tellUnread(services: Services, chat: Conversation, removal: string): void {
  const { chats, db, numbers, pcs, notifications, sync } = services;
  const person = pcs.person();
  if (!chats.members(chat.id).some(({ memberId }) => memberId !== person)) return;
  const lines = chats.messages(chat.id, { limit: linesLookedAt }).filter(({ kind }) => kind === 'text');
  const last = lines.slice(lines.findLastIndex(({ authorId }) => authorId !== person) + 1);
  const receipts = lineReceipts(
    services,
    chat.id,
    last.map(({ id }) => id),
  );
  const [units, seen, deletedOn] = [new SyncUnits(db), new SyncSeen(db), parseStamp(removal)?.device ?? 0];
  const hadNot = (id: string) => {
    const { v = '' } = units.get('messages', id) ?? {};
    // Their other PCs may hold it, too, and would tell them once more.
    if (parseStamp(v)?.device !== numbers.self()?.device) return false;
    // It may have gone there since, and be heard of before the removal.
    return !seen.holds(deletedOn, v) || sync.records.heldThen.lacked(deletedOn, removal, v);
  };
  const unread = last.filter(({ id }) => hadNot(id) && receipts[id]?.members.every((memberId) => memberId === person));
  if (unread.length === 0) return;
  const [title, words] = [
    quoted(chatTitleOf(services, chat.id, person), 60),
    unread.map(({ body }) => body).join('\n'),
  ];
  notifications.notify(
    { person },
    { kind: 'todo', title: 'Not read: what you wrote last', body: `${title} was deleted before it arrived. ${words}` },
  );
}

export interface MemberMoves {
  joined_at: number;
  left_at: number | null;
  /** Those before: when they joined, and below 0 when they left. An older version of the app sends none. */
  moves?: number[];
}

interface MemberCells extends MemberMoves {
  member_id: string;
  kind: string;
  role: string;
}

/**
 * Two PCs may change a chat's members while apart, so each member is merged alone: the later joining or leaving counts,
 * and nobody goes by being left out. Whoever is new here begins as if added here: people with everything read, agents with
 * nothing. Says whether the chat has more now than what came.
 */
export function mergeMembers(db: Database, chatId: string, came: unknown): boolean {
  const stored = new Map(membersOf(db, chatId).map((member) => [member.member_id, member]));
  let hasMore = false;
  for (const member of asObjects(came).flatMap(readMember)) {
    const here = stored.get(member.member_id);
    stored.delete(member.member_id);
    const merged = here
      ? { ...(lastMove(here) > lastMove(member) ? here : member), ...allMoves(here, member) }
      : member;
    hasMore ||= toJson(merged) !== toJson({ ...member, moves: member.moves ?? merged.moves });
    db.run(
      `INSERT INTO members (conversation_id, member_id, kind, role, joined_at, left_at, moves, read_seq)
       VALUES (:chatId, :member_id, :kind, :role, :joined_at, :left_at, nullif(:moves, '[]'),
         (SELECT IIF(:kind = 'human', last_seq, coalesce(
            (SELECT min(seq) - 1 FROM messages WHERE conversation_id = c.id), last_seq)) FROM conversations c WHERE id = :chatId))
       ON CONFLICT DO UPDATE SET kind = excluded.kind, role = excluded.role, joined_at = excluded.joined_at,
         left_at = excluded.left_at, moves = excluded.moves`,
      { chatId, ...merged, moves: toJson(merged.moves ?? []) },
    );
  }
  return hasMore || stored.size > 0;
}

/** What was said after somebody had left on either PC, until they were back, is not for them. */
export function allMoves(a: MemberMoves, b: MemberMoves): Required<MemberMoves> {
  const all = [a, b].flatMap(({ joined_at, left_at, moves = [] }) => [
    ...moves,
    joined_at,
    ...(left_at ? [-left_at] : []),
  ]);
  // Of two at one time, the leaving counts.
  const moves = [...new Set(all)].sort((one, other) => Math.abs(one) - Math.abs(other) || other - one);
  const left_at = (moves.at(-1) ?? 0) < 0 ? -(moves.pop() ?? 0) : null;
  const [joined_at = 0] = moves.splice(
    moves.findLastIndex((at) => at > 0),
    1,
  );
  return { joined_at, left_at, moves };
}

function membersOf(db: Database, chatId: string): MemberCells[] {
  const sql = 'SELECT member_id, kind, role, joined_at, left_at, moves FROM members WHERE conversation_id = ?';
  return db.all(sql, [chatId]).flatMap(readMember);
}

function lastMove({ joined_at, left_at }: MemberMoves): number {
  return Math.max(joined_at, left_at ?? 0);
}

function readMember(given: JsonObject): MemberCells[] {
  const [member_id, joined_at] = [asText(given.member_id), asNumber(given.joined_at)];
  if (!member_id || joined_at === undefined) return [];
  const role = asText(given.role) || 'member';
  const moves = given.moves === undefined ? undefined : jsonList(given.moves).flatMap((at) => asNumber(at) ?? []);
  return [
    {
      member_id,
      kind: asText(given.kind),
      role,
      joined_at,
      left_at: asNumber(given.left_at) ?? null,
      moves,
    } satisfies EachField<MemberCells>,
  ];
}
