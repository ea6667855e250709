// An agent's read marks are right on the PC where it worked. Its record tells the next one only that a turn was given a line,
// not whether that turn was through with it: a line that came in beside its work, or behind a Stop, still waits. So each PC
// says which lines its turns have left, and a line waits as long as all say so that were given it.
import { toJson } from '../../../common/columns.ts';
import { unreadTest } from '../../org/agent-texts/unread.ts';
import type { Services } from '../../services.ts';
import { sentBy } from '../../turns/ledger/context-item.ts';

/** Older ones wait for nothing. */
const linesLookedAt = 5000;
const mostLeft = 200;

const newest = `c.ref GLOB 'msg:*' ORDER BY c.rowid DESC LIMIT ${linesLookedAt}`;
const named = "c.ref IN (SELECT 'msg:' || value FROM json_each(:among))";

const leftSql = (given: string) => `SELECT DISTINCT m.id, m.seq, m.conversation_id AS chatId
  FROM (SELECT c.ref FROM context_items c JOIN runs r ON r.id = c.run_id AND r.device_id IS NULL AND r.status <> 'running'
    WHERE c.agent_id = :agentId AND ${given}) given
  JOIN messages m ON m.id = substr(given.ref, 5) AND m.author_id <> :agentId
  JOIN members b ON b.conversation_id = m.conversation_id AND b.member_id = :agentId AND b.left_at IS NULL AND m.seq > b.read_seq
  ORDER BY m.created_at DESC LIMIT ${mostLeft}`;

interface Given extends Record<string, string | number> {
  id: string;
  seq: number;
  chatId: string;
}

/** What turns on this PC were given to read and have left unread, `among` these lines or all. */
export function leftLines(services: Services, agentId: string, among?: readonly string[]): string[] {
  const { db } = services;
  const given = among
    ? db.all<Given>(leftSql(named), { agentId, among: toJson(among) })
    : db.all<Given>(leftSql(newest), { agentId });
  return given.filter((line) => unreadTest(services, agentId, line.chatId)(line)).map(({ id }) => id);
}

/** `told`: by PC, what it says that its turns have left. */
export function stillLeft(services: Services, agentId: string, told: ReadonlyMap<string, unknown>): string[] {
  const leftOn = new Map([...told].map(([pcId, ids]) => [pcId, Array.isArray(ids) ? ids.slice(0, mostLeft) : []]));
  const lines = [...new Set([...leftOn.values()].flat())];
  if (lines.length === 0) return [];
  leftOn.set('', leftLines(services, agentId, lines));
  const sql = `SELECT DISTINCT substr(ref, 5) AS id, coalesce(${sentBy}, '') AS pcId FROM context_items
    WHERE agent_id = :agentId AND ref IN (SELECT 'msg:' || value FROM json_each(:lines))`;
  const readers = services.db.all<{ id: string; pcId: string }>(sql, { agentId, lines: toJson(lines) });
  const seenTo = new Set(readers.flatMap(({ id, pcId }) => (leftOn.get(pcId)?.includes(id) ? [] : id)));
  return [...new Set(readers.map(({ id }) => id))].filter((id) => !seenTo.has(id));
}
