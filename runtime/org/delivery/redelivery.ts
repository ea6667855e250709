import { hasMember, memberKindOf } from '../../../common/chats/members.ts';
import type { Member } from '../../../common/records/conversation.ts';
import type { Message } from '../../../common/records/message.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { isCheckIn } from '../../turns/check-ins/check-in-wake.ts';
import { peopleOfWake, speakersOf } from '../../turns/input/speakers.ts';
import { isForSame } from '../../visibility/colleague-turn.ts';
import { leftBehind } from '../agent-texts/unread.ts';

const maxAgeMs = 3 * dayMs;
const runsLookedAt = 500;

/**
 * Each chat's newest line, and what its agents have left before others, when a person or an outside party wrote it lately and no
 * agent has taken it up.
 */
export function unansweredLines(services: Services): Message[] {
  const { conversationStore, messageStore } = services.chats;
  const since = services.clock.now() - maxAgeMs;
  const recent = conversationStore
    .list({ includeArchived: true, threads: true })
    .filter(({ lastMessageAt = 0 }) => lastMessageAt >= since);

  return [...conversationStore.membersOf(recent.map(({ id }) => id))].flatMap(([chatId, members]) => {
    const agents = members.filter(({ kind }) => kind === 'agent');
    const newest = agents.length > 0 ? messageStore.lastVisibleLine(chatId) : undefined;
    const left = agents.flatMap(({ memberId }) => leftBehind(services, memberId, chatId));
    const lines = [...new Set(left)]
      .flatMap((id) => messageStore.get(id) ?? [])
      .filter(({ id, kind, silent }) => id !== newest?.id && kind === 'text' && !silent);
    return [...lines, ...(newest ? [newest] : [])].filter(
      (line) =>
        line.createdAt >= since &&
        (line.authorKind === 'human' || line.authorKind === 'external') &&
        !line.meta.withTask &&
        !isForFormer(line, agents) &&
        !agents.some((agent) => tookUp(services, agent, line)),
    );
  });
}

/** It names agents who have all left the chat since, and is nobody else's. */
function isForFormer({ mentions }: Message, agents: readonly Member[]): boolean {
  const named = mentions.filter((id) => memberKindOf(id) === 'agent');
  return named.length > 0 && !named.some((id) => hasMember(agents, id));
}

function tookUp(services: Services, { memberId, readSeq }: Member, line: Message): boolean {
  const inChat = (work: { conversationId?: string }) => work.conversationId === line.conversationId;
  const { colleagues } = speakersOf(services, memberId, [line]);
  // A check-in waits in its chat for half an hour and more: the line must not wait with it. Nor is a wake for the line of
  // others one for this: their turn would do it with their rights.
  const isForLine = (wake: Wake) =>
    inChat(wake) && !isCheckIn(wake) && isForSame(peopleOfWake(services, wake), colleagues);
  if (readSeq >= line.seq || services.wakes.list(memberId).some(isForLine)) return true;
  const runs = services.runs.list(memberId, runsLookedAt);
  return (
    readElsewhere(services, memberId, line) || runs.some((run) => inChat(run) && (run.startedAt ?? 0) >= line.createdAt)
  );
}

/** An agent that works on another PC is read through here only in its record. */
function readElsewhere({ db }: Services, agentId: string, { id }: Message): boolean {
  const sql = 'SELECT 1 FROM context_items WHERE agent_id = ? AND ref = ?';
  return db.get(sql, [agentId, `msg:${id}`]) !== undefined;
}
