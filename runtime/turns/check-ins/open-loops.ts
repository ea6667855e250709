import { attempt } from '../../../common/attempt.ts';
import { memberDisplayName } from '../../org/names.ts';
import type { Services } from '../../services.ts';
import { guarded } from '../../storage/log/log.ts';
import { type DueWork, dueWork, remindedTaskIds } from '../../tasks/store/due-work.ts';
import { isCheckIn } from './check-in-wake.ts';

export type OpenLoop = { kind: 'line'; chatId: string; who: string } | { kind: 'task'; id: string; title: string };

/** The open tasks of these agents that have nothing set to bring their agent back. */
export function openWork(services: Services, agentIds: readonly string[]): DueWork[] {
  const read = () => {
    const due = dueWork(services.db, agentIds, services.clock.now());
    if (due.length === 0) return [];
    const reminded = remindedTaskIds(services.db);
    const woken = new Map(agentIds.map((agentId) => [agentId, wokenTaskIds(services, agentId)]));
    return due.filter(
      ({ agentId, familyIds }) => !familyIds.some((id) => reminded.has(id) || woken.get(agentId)?.has(id)),
    );
  };
  return guarded(services.log, 'open work not read', read, { agentId: agentIds.join() }) ?? [];
}

export function openLoops(services: Services, agentId: string, unansweredChatId?: string): OpenLoop[] {
  const tasks = openWork(services, [agentId]).map(({ id, title }): OpenLoop => ({ kind: 'task', id, title }));
  if (!unansweredChatId) return tasks;
  const who = attempt(() => lastAsker(services, unansweredChatId)) ?? 'Someone';
  return [{ kind: 'line', chatId: unansweredChatId, who }, ...tasks];
}

function lastAsker(services: Services, chatId: string): string | undefined {
  const line = services.chats
    .messages(chatId)
    .findLast(({ authorKind }) => authorKind === 'human' || authorKind === 'external');
  return line && memberDisplayName(services, line.authorId);
}

function wokenTaskIds(services: Services, agentId: string): Set<string | undefined> {
  const waiting = services.wakes.list(agentId).filter((wake) => wake.claimedAt === undefined && !isCheckIn(wake));
  return new Set(waiting.map(({ taskId }) => taskId));
}
