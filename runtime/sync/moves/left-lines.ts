// An agent's read marks are right on the PC where it worked. Its record tells the next one only that a turn was given a line,
// not whether that turn was through with it: a line that came in beside its work, or behind a Stop, still waits. So each PC
// says which lines its turns have left, and a line waits as long as all say so that were given it.
import { parseJsonOr, toJson } from '../../../common/columns.ts';
import type { JsonObject } from '../../../common/json.ts';
import { unreadTest } from '../../org/agent-texts/unread.ts';
import type { Services } from '../../services.ts';
import { noticedLine } from '../../storage/chats/line-conditions.ts';
import { sentBy } from '../../turns/ledger/context-item.ts';
import { readsAt } from '../../visibility/chat-access.ts';

/** Older ones wait for nothing. */
const linesLookedAt = 5000;
const mostLeft = 200;
/** Of more lines in one chat, an agent reads the newest alone. */
export const linesInChat = 200;

const newest = `c.ref GLOB 'msg:*' ORDER BY c.rowid DESC LIMIT ${linesLookedAt}`;
const named = "c.ref IN (SELECT 'msg:' || value FROM json_each(:among))";

const leftSql = (
  given: string,
) => `SELECT m.id, m.seq, m.conversation_id AS chatId, json_group_array(DISTINCT given.run_id) AS runs
  FROM (SELECT c.ref, c.run_id FROM context_items c JOIN runs r ON r.id = c.run_id AND r.device_id IS NULL AND r.status <> 'running'
    WHERE c.agent_id = :agentId AND ${given}) given
  JOIN messages m ON m.id = substr(given.ref, 5) AND m.author_id <> :agentId
  JOIN members b ON b.conversation_id = m.conversation_id AND b.member_id = :agentId AND b.left_at IS NULL AND m.seq > b.read_seq
  GROUP BY m.id ORDER BY m.created_at DESC LIMIT ${mostLeft}`;

interface Given extends Record<string, string | number> {
  id: string;
  seq: number;
  chatId: string;
  runs: string;
}

export interface LeftLines {
  left: string[];
  /** The runs that were given them: a PC that got their record from a third one cannot tell where they ran. */
  leftBy: string[];
}

/** What turns on this PC were given to read and have left unread, `among` these lines or all. */
export function leftLines(services: Services, agentId: string, among?: readonly string[]): LeftLines {
  const { db } = services;
  const given = among
    ? db.all<Given>(leftSql(named), { agentId, among: toJson(among) })
    : db.all<Given>(leftSql(newest), { agentId });
  const unread = given.filter((line) => unreadTest(services, agentId, line.chatId)(line));
  const runs = unread.flatMap((line) => parseJsonOr<string[]>(line.runs, []));
  return { left: unread.map(({ id }) => id), leftBy: [...new Set(runs)] };
}

const readSql = `SELECT m.id, m.seq, m.conversation_id AS chatId FROM people p, members b
  JOIN conversations c ON c.id = b.conversation_id
  JOIN messages m ON m.conversation_id = c.id AND m.seq > c.last_seq - ${linesInChat}
  WHERE p.id = :personId AND b.member_id = :agentId AND b.left_at IS NULL AND m.author_id <> :agentId
    AND ${noticedLine} AND ${readsAt('m.created_at')} ORDER BY m.rowid DESC LIMIT ${linesLookedAt}`;

/**
 * For a member's PC, which gets of the agent's record only what was done for that member: what the agent has read here of
 * their chats. Else it would answer there once more what it has answered others here.
 */
export function linesForMember(services: Services, agentId: string, personId: string): LeftLines & { read: string[] } {
  const lines = services.db.all<{ id: string; seq: number; chatId: string }>(readSql, { agentId, personId });
  const tests = new Map(lines.map(({ chatId }) => [chatId, unreadTest(services, agentId, chatId)]));
  const read = lines.filter((line) => !tests.get(line.chatId)?.(line));
  const theirs = lines.map(({ id }) => id);
  return { read: read.map(({ id }) => id), ...leftLines(services, agentId, theirs) };
}

/** `told`: by PC, what it says that its turns have left. */
export function stillLeft(services: Services, agentId: string, told: ReadonlyMap<string, JsonObject>): string[] {
  const leftOn = new Map([...told].map(([pcId, { left }]) => [pcId, textsIn(left).slice(0, mostLeft)]));
  const lines = [...new Set([...leftOn.values()].flat())];
  if (lines.length === 0) return [];
  const here = leftLines(services, agentId, lines);
  const leftBy = new Set([here, ...told.values()].flatMap((answer) => textsIn(answer.leftBy)));
  const sql = `SELECT DISTINCT substr(ref, 5) AS id, run_id AS run, ${sentBy} AS pcId FROM context_items
    WHERE agent_id = :agentId AND ref IN (SELECT 'msg:' || value FROM json_each(:lines))`;
  const readers = services.db.all<Reader>(sql, { agentId, lines: toJson(lines) });
  /** An older app names no runs: of two PCs, the one that sent the record is the one that ran it. */
  const hasLeft = ({ id, run, pcId }: Reader) =>
    leftBy.has(run ?? '') || (pcId !== null && !told.get(pcId)?.leftBy && leftOn.get(pcId)?.includes(id));
  const seenTo = new Set(readers.flatMap((reader) => (hasLeft(reader) ? [] : reader.id)));
  return [...new Set(readers.map(({ id }) => id))].filter((id) => !seenTo.has(id));
}

interface Reader extends Record<string, string | null> {
  id: string;
  run: string | null;
  pcId: string | null;
}

/** Of an agent's lines, by what the PCs say on which it worked. */
export interface ToldLines {
  /** They wait. */
  left: readonly string[];
  read: readonly string[];
}

export function toldLines(services: Services, agentId: string, told: ReadonlyMap<string, JsonObject>): ToldLines {
  const read = [...told.values()].flatMap((answer) => textsIn(answer.read).slice(0, linesLookedAt));
  return { left: stillLeft(services, agentId, told), read };
}

function textsIn(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === 'string') : [];
}
