// Nobody is woken for a quiet line; an agent picks it up when it has nothing else to do.
import { isExternalAgentId } from '../../../../common/chats/external-ids.ts';
import { isByPersonLike } from '../../../../common/chats/line-rules.ts';
import { agentIdsOf } from '../../../../common/chats/members.ts';
import { replyModeSplit } from '../../../../common/chats/reply-modes.ts';
import { jsonList, textOrUndefined } from '../../../../common/columns.ts';
import { type Origin, origins } from '../../../../common/origin.ts';
import { isWords, type Message } from '../../../../common/records/message.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import type { Services } from '../../../services.ts';
import { wordsLine } from '../../../storage/chats/line-conditions.ts';
import type { Database } from '../../../storage/database.ts';

const maxAgeMs = 14 * dayMs;
const maxRows = 500;

interface Addressees {
  agents: string[];
  addressees: string[];
}

export function isQuietLine(line: Message): boolean {
  const { silent, state, meta } = line;
  return silent && state === 'final' && isWords(line) && isByPersonLike(line) && !meta.call && namesNobody(line);
}

/** Whether the agent is to pick up that quiet line. */
export function isQuietLineFor(services: Pick<Services, 'chats'>, agentId: string, line: Message): boolean {
  if (!isQuietLine(line)) return false;
  const replyAuthor = line.replyTo ? services.chats.message(line.replyTo)?.authorId : undefined;
  return quietLineFor({ ...line, replyAuthor }, quietAddressees(services, line.conversationId), agentId);
}

/** A wake that lets the agent look at them. */
export function isQuietLook({ origin }: { origin?: Origin }): boolean {
  return origin?.source === origins.quiet.source;
}

/** By chat, newest first: the highest unread quiet line that is for this agent. */
export function quietSeqsFor(services: Services, agentId: string): Map<string, number> {
  const seqs = new Map<string, number>();
  const chats = new Map<string, Addressees>();
  for (const row of quietLinesQuery(services.db, agentId, services.clock.now() - maxAgeMs, maxRows)) {
    if (isExternalAgentId(row.authorId) || row.seq <= (seqs.get(row.chatId) ?? 0)) continue;
    const chat = chats.get(row.chatId) ?? quietAddressees(services, row.chatId);
    chats.set(row.chatId, chat);
    if (quietLineFor(row, chat, agentId)) seqs.set(row.chatId, row.seq);
  }
  return seqs;
}

function quietAddressees(services: Pick<Services, 'chats'>, chatId: string): Addressees {
  const agents = agentIdsOf(services.chats.members(chatId));
  if (agents.length < 2) return { agents, addressees: agents };
  const { always, pickable } = replyModeSplit(services.chats.require(chatId).settings, agents);
  const lead = services.chats.lead(chatId);
  return { agents, addressees: [...always, ...(lead && pickable.includes(lead) ? [lead] : pickable.slice(0, 1))] };
}

function quietLineFor(
  row: Pick<QuietRow, 'mentions' | 'authorId' | 'replyAuthor'>,
  { agents, addressees }: Addressees,
  agentId: string,
): boolean {
  if (!namesNobody(row)) return false;
  return row.replyAuthor && agents.includes(row.replyAuthor)
    ? row.replyAuthor === agentId
    : addressees.includes(agentId);
}

function namesNobody({ mentions, authorId }: Pick<Message, 'mentions' | 'authorId'>): boolean {
  return mentions.every((id) => id === authorId);
}

interface QuietRow {
  chatId: string;
  seq: number;
  authorId: string;
  mentions: string[];
  /** The author of the line it replies to. */
  replyAuthor?: string;
}

/** The silent lines of people and outside members that an agent has not read, newest first. */
function quietLinesQuery(db: Database, agentId: string, since: number, limit: number): QuietRow[] {
  const rows = db.all(
    `SELECT m.conversation_id, m.seq, m.author_id, m.mentions,
       (SELECT author_id FROM messages WHERE id = m.reply_to) AS reply_author
     FROM members me CROSS JOIN messages m ON m.conversation_id = me.conversation_id AND m.seq > me.read_seq
     WHERE me.member_id = ? AND me.left_at IS NULL AND m.silent = 1 AND m.state = 'final'
       AND ${wordsLine} AND m.author_kind IN ('human', 'external') AND m.created_at >= ?
       AND json_type(m.meta, '$.call') IS NOT 'object'
     ORDER BY m.created_at DESC, m.conversation_id, m.seq DESC LIMIT +?`,
    [agentId, since, limit],
  );
  return rows.map((row) => ({
    chatId: String(row.conversation_id),
    seq: Number(row.seq),
    authorId: String(row.author_id),
    mentions: jsonList<string>(row.mentions),
    replyAuthor: textOrUndefined(row.reply_author),
  }));
}
