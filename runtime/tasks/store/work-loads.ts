// What members have on their hands, as the work router describes it.
import type { Database } from '../../storage/database.ts';

/** By member id; the owner's count includes the work that nobody has. */
export function openWorkCounts(db: Database): Map<string, number> {
  const rows = db.all<{ who: string; n: number }>(
    "SELECT COALESCE(assignee_id, 'human') AS who, COUNT(*) AS n FROM tasks WHERE status IN ('open', 'waiting') GROUP BY who",
  );
  return new Map(rows.map(({ who, n }) => [who, n]));
}

/** Of an agent or a colleague: quests first, then what changed last. */
export function openWorkTitles(db: Database, memberId: string): string[] {
  const sql = `SELECT title FROM tasks WHERE status IN ('open', 'waiting') AND assignee_id = ?
    ORDER BY kind <> 'quest', updated_at DESC LIMIT 6`;
  return db.all(sql, [memberId]).map(({ title }) => String(title));
}

export function namedChatTitles(db: Database, agentId: string): string[] {
  const sql = `SELECT c.title FROM members m JOIN conversations c ON c.id = m.conversation_id
    WHERE m.member_id = ? AND m.left_at IS NULL AND c.archived_at IS NULL AND c.title_named = 1
      AND NOT EXISTS (SELECT 1 FROM tasks WHERE id = c.id)
    ORDER BY c.last_message_at DESC LIMIT 4`;
  return db.all(sql, [agentId]).map(({ title }) => String(title));
}
