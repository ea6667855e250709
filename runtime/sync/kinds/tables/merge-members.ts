import { asNumber, asObjects, asText, type JsonObject } from '../../../../common/json.ts';
import type { Database } from '../../../storage/database.ts';

interface MemberCells extends JsonObject {
  member_id: string;
  kind: string;
  role: string;
  joined_at: number;
  left_at: number | null;
}

/**
 * Two PCs may change a chat's members while apart, so each member is merged alone: the later joining or leaving counts,
 * and nobody goes by being left out. Whoever is new here begins as if added here: people with everything read, agents with
 * nothing. Says whether the chat has more now than what came.
 */
export function mergeMembers(db: Database, chatId: string, came: unknown): boolean {
  const stored = new Map(membersOf(db, chatId).map((member) => [member.member_id, member]));
  for (const member of asObjects(came).flatMap(readMember)) {
    const here = stored.get(member.member_id);
    if (here && lastMove(here) > lastMove(member)) continue;
    stored.delete(member.member_id);
    db.run(
      `INSERT INTO members (conversation_id, member_id, kind, role, joined_at, left_at, read_seq)
       VALUES (:chatId, :member_id, :kind, :role, :joined_at, :left_at,
         (SELECT IIF(:kind = 'human', last_seq, coalesce(
            (SELECT min(seq) - 1 FROM messages WHERE conversation_id = c.id), last_seq)) FROM conversations c WHERE id = :chatId))
       ON CONFLICT DO UPDATE SET kind = excluded.kind, role = excluded.role, joined_at = excluded.joined_at,
         left_at = excluded.left_at`,
      { chatId, ...member },
    );
  }
  return stored.size > 0;
}

function membersOf(db: Database, chatId: string): MemberCells[] {
  return db.all('SELECT member_id, kind, role, joined_at, left_at FROM members WHERE conversation_id = ?', [chatId]);
}

function lastMove({ joined_at, left_at }: MemberCells): number {
  return Math.max(joined_at, left_at ?? 0);
}

function readMember(given: JsonObject): MemberCells[] {
  const [member_id, joined_at] = [asText(given.member_id), asNumber(given.joined_at)];
  if (!member_id || joined_at === undefined) return [];
  const role = asText(given.role) || 'member';
  return [{ member_id, kind: asText(given.kind), role, joined_at, left_at: asNumber(given.left_at) ?? null }];
}
