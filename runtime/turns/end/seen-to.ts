// A turn may see to lines with which one on another PC had begun. There, they would go on waiting for the agent: its record
// names only the turn that first read them. So the record also says of such lines that they are seen to.
import { orNull, toJson } from '../../../common/columns.ts';
import { unreadLines } from '../../org/agent-texts/unread-lines.ts';
import type { Services } from '../../services.ts';
import type { WakeTrips } from '../../tasks/wakes/wake.ts';
import { ThreadStore } from '../ledger/thread-store.ts';
import type { Turn } from '../run/turn.ts';

/** No turn reads it. Its items are the agent's own, as an answer is: none of them looks like a turn that was cut off. */
const seenToThread = 'seen-to';
/** By the id with which a wake travels: the lines that the agent had not dealt with where it comes from. */
const namespace = 'wakes.lines';

/** What its turn is going to be about, though the agent may have read it already. */
export function keepLinesOfWake(
  { kv, clock }: Pick<Services, 'kv' | 'clock'>,
  trips: WakeTrips,
  lines: readonly string[],
): void {
  for (const id of Object.keys(trips)) kv.set(namespace, id, lines, clock.now());
}

export function linesOfWake({ kv }: Pick<Services, 'kv'>, trips: WakeTrips = {}): string[] {
  return Object.keys(trips).flatMap((id) => kv.get<string[]>(namespace, id) ?? []);
}

export function forgetLinesOfWakes({ kv }: Pick<Services, 'kv'>, before: number): void {
  kv.deleteOlder(namespace, before);
}

/** What the turn's agent has still to read of its chat. */
export function unreadOf(services: Services, { work }: Turn): string[] {
  const { agent, conversationId } = work;
  const isShared = conversationId !== undefined && services.pcs.own().length > 0;
  return isShared ? unreadLines(services, agent.id, conversationId) : [];
}

/** After the read mark has moved: what was `unread` before and is no longer, the turn has seen to. */
export function noteSeenTo(services: Services, turn: Turn, unread: readonly string[]): void {
  const { runId, thread, work } = turn;
  const agentId = work.agent.id;
  const left = unreadOf(services, turn);
  const lines = [
    ...unread.filter((id) => !left.includes(id)),
    ...work.wakes.flatMap(({ trips }) => linesOfWake(services, trips)),
  ];
  note(services, agentId, lines, { runId, thread });
}

/** A person stopped here what a turn on another PC had begun with these lines. */
export function noteStopped(
  services: Pick<Services, 'clock' | 'db' | 'kv'>,
  agentId: string,
  lines: readonly string[],
): void {
  note(services, agentId, lines, {});
}

interface Reader {
  runId?: string;
  thread?: string;
}

/** A line that a turn here was given to read is known as read everywhere. */
function note(
  services: Pick<Services, 'clock' | 'db' | 'kv'>,
  agentId: string,
  lines: readonly string[],
  { runId, thread }: Reader,
): void {
  const sql = `SELECT value AS id FROM json_each(:lines) JOIN context_items c
      ON c.agent_id = :agentId AND c.conversation_id = coalesce(:thread, c.conversation_id) AND c.ref = 'msg:' || value
    GROUP BY value HAVING NOT max(EXISTS (SELECT 1 FROM runs r WHERE r.id = c.run_id AND r.device_id IS NULL))`;
  const given = { agentId, thread: orNull(thread), lines: toJson(lines) };
  const store = new ThreadStore(services, agentId, seenToThread);
  for (const { id } of services.db.all<{ id: string }>(sql, given))
    store.append({ kind: 'assistant', runId, ref: `msg:${id}`, title: '', tokens: 0 }, {});
}
