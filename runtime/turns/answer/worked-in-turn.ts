import { longTextChars } from '../../org/delivery/brakes/what-is-new.ts';
import type { Database } from '../../storage/database.ts';

const organisingCall = /^(?:(?:tasks|agents|chat|people|plan|tools|knowledge|memory)\..+|exec|wait)$/;

/** Whether the turn did anything besides talking and handing out work: to look something up counts, and so does a long text. */
export function workedInTurn(db: Database, runId: string): boolean {
  const longLine = `SELECT 1 FROM (SELECT run_id, body FROM messages ORDER BY rowid DESC LIMIT 2000)
    WHERE run_id = ? AND length(body) >= ${longTextChars}`;
  if (db.get(longLine, [runId])) return true;
  // "tools.call" is journalled only for a call in another company.
  const calls = db.all<{ name: string | null; isLong: number }>(
    `SELECT DISTINCT CASE name WHEN 'tools.call' THEN data ->> '$.args.name' ELSE name END AS name,
       name <> 'exec' AND length(data) >= ${longTextChars} AS isLong
     FROM run_items WHERE run_id = ? AND kind = 'tool_call' AND data ->> '$.subconscious' IS NULL`,
    [runId],
  );
  return calls.some(({ name, isLong }) => isLong || !organisingCall.test(name ?? ''));
}
