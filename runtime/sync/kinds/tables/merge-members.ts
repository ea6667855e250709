import { type EachField, jsonList, toJson } from '../../../../common/columns.ts';
import { asNumber, asObjects, asText, type JsonObject } from '../../../../common/json.ts';
import type { Database } from '../../../storage/database.ts';

export interface Moves {
  joined_at: number;
  left_at: number | null;
  /** Those before: when they joined, and below 0 when they left. An older version of the app sends none. */
  moves?: number[];
}

interface MemberCells extends Moves {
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
export function allMoves(a: Moves, b: Moves): Required<Moves> {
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

function lastMove({ joined_at, left_at }: Moves): number {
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
