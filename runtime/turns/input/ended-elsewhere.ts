// Turns on other PCs are not in the journal here. What became of them is told by their lines, and by the agent's record.
import type { Message } from '../../../common/records/message.ts';
import { threadOf } from '../../../common/threads.ts';
import type { Services } from '../../services.ts';
import { refTarget } from '../ledger/context-item.ts';
import type { Turn } from '../run/turn.ts';

/** A turn that was stopped soon has no more. */
const itemsLookedAt = 50;

/** The chat in which a person stopped the agent's last turn, when that ran on another PC. */
export function chatStoppedElsewhere(services: Services, { runId, thread, work }: Turn): string | undefined {
  const { ledger, chats } = services;
  const items = ledger.store(work.agent.id, thread).before(Number.MAX_SAFE_INTEGER, itemsLookedAt);
  const last = items.find((item) => item.runId !== runId)?.runId;
  if (!last || !isElsewhere(services, last)) return undefined;
  const read = items.flatMap((item) => (item.runId === last && refTarget(item, 'msg')) || []);
  const chatIds = new Set(read.flatMap((id) => chats.message(id)?.conversationId ?? []));
  const isStopped = (line: Message) => line.runId === last && line.state === 'stopped';
  return [...chatIds].find((chatId) => chats.messages(chatId).some(isStopped));
}

/** Whether a turn on another PC has answered since what the last one here left open. */
export function hasAnsweredElsewhere(services: Services, { work, earlier, thread }: Turn): boolean {
  const { agent, conversationId } = work;
  const since = earlier[0]?.startedAt ?? 0;
  const isAnswer = ({ authorId, state, runId, createdAt, meta }: Message) =>
    authorId === agent.id &&
    state === 'final' &&
    createdAt > since &&
    runId !== undefined &&
    isElsewhere(services, runId) &&
    threadOf({ colleagues: meta.behind }) === thread;
  return conversationId !== undefined && services.chats.messages(conversationId).some(isAnswer);
}

function isElsewhere({ runs }: Services, runId: string): boolean {
  const run = runs.get(runId);
  return !run || run.deviceId !== undefined;
}
