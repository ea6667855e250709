import { toJson } from '../../../../common/columns.ts';
import type { Database } from '../../../storage/database.ts';

const organisingCall = /^(?:(?:tasks|agents|chat|people|plan|tools|knowledge|memory)\..+|exec|wait)$/;

/** Whoever writes, translates or reviews may need no tool: their work is the text. */
const longTextChars = 1500;

/** The company's newest lines, as many as three busy hours have. */
export const newestLines = `(SELECT conversation_id, author_id, author_kind, run_id, created_at, length(body) AS chars
  FROM messages ORDER BY rowid DESC LIMIT 2000)`;

/** Whether these runs did anything since then besides talking and handing out work. */
export function workedSince(db: Database, runIds: readonly string[], since: number): boolean {
  const params = { runIds: toJson(runIds), since };
  const ofRuns = 'run_id IN (SELECT value FROM json_each(:runIds)) AND created_at >= :since';
  const longLine = `SELECT 1 FROM ${newestLines} WHERE ${ofRuns} AND chars >= ${longTextChars}`;
  if (db.get(longLine, params)) return true;
  // "tools.call" is journalled only for a call in another company.
  const calls = db.all<{ name: string | null; isLong: number }>(
    `SELECT DISTINCT CASE name WHEN 'tools.call' THEN data ->> '$.args.name' ELSE name END AS name,
       name <> 'exec' AND length(data) >= ${longTextChars} AS isLong
     FROM run_items WHERE ${ofRuns} AND kind = 'tool_call' AND data ->> '$.subconscious' IS NULL`,
    params,
  );
  return calls.some(({ name, isLong }) => isLong || !organisingCall.test(name ?? ''));
}
