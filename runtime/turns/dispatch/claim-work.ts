import { mailOriginKey, type Origin } from '../../../common/origin.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { unaddressedLineNote } from '../../org/delivery/routing/place-unaddressed.ts';
import type { Services } from '../../services.ts';
import { reasonPriority, type Wake, type WakeReason } from '../../tasks/wakes/wake.ts';
import { hasUnread } from '../input/chat-delta.ts';

/** What one turn is about. */
export interface TurnWork {
  agent: Agent;
  reason: WakeReason;
  /** Claimed for this turn, which finishes or releases them. */
  wakes: Wake[];
  conversationId?: string;
  taskId?: string;
  origin?: Origin;
  /** For the turn of a split's part. */
  split?: { splitId: string; parentRunId: string };
}

/** Claims the due wakes about one chat and task, `nextChatId` or else the most pressing; the others keep waiting. */
export function claimWork(services: Services, agent: Agent, nextChatId?: string): TurnWork | undefined {
  return services.db.tx(() => {
    const claimed = services.wakes.claim(agent.id);
    const spent = claimed.filter((wake) => isSpent(services, wake));
    services.wakes.done(idsOf(spent));

    const rank = (wake: Wake) => (nextChatId && wake.conversationId === nextChatId ? -1 : reasonPriority(wake.reason));
    const due = claimed.filter((wake) => !spent.includes(wake)).sort((a, b) => rank(a) - rank(b));
    const [first] = due;
    if (!first) return undefined;
    const wakes = due.filter((wake) => subjectOf(wake) === subjectOf(first));
    services.wakes.release(idsOf(due.filter((wake) => !wakes.includes(wake))), undefined, true);

    const { reason, conversationId, taskId, origin } = first;
    const inChat = conversationId !== undefined && services.chats.isMember(conversationId, agent.id);
    return { agent, reason, wakes, conversationId: inChat ? conversationId : undefined, taskId, origin };
  });
}

export function idsOf(wakes: readonly Wake[]): string[] {
  return wakes.map(({ id }) => id);
}

/** Work on different mail never shares a turn: its origin says which messages the turn may touch. */
export function subjectOf({ conversationId, taskId, origin }: Wake): string {
  return [conversationId, taskId, mailOriginKey(origin)].join('\n');
}

/** A wake for lines that an earlier turn has taken in, or that are gone. */
function isSpent(services: Services, { agentId, reason, conversationId, note }: Wake): boolean {
  const onlyForLines = reason === 'message' && (!note || note === unaddressedLineNote);
  return onlyForLines && conversationId !== undefined && !hasUnread(services, agentId, conversationId);
}
