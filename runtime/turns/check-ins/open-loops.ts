import { attempt } from '../../../common/attempt.ts';
import { guarded } from '../../../machine/log/log.ts';
import { memberDisplayName } from '../../org/member-names.ts';
import type { Services } from '../../services.ts';
import { type DueWork, dueWork, remindedTaskIds } from '../../tasks/store/due-work.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { isCheckIn } from './check-in-wake.ts';

export type OpenLoop = { kind: 'line'; chatId: string; who: string } | { kind: 'task'; id: string; title: string };

/** The open tasks of these agents that have nothing set to bring their agent back. `waiting`: their waiting wakes. */
export function openWork(services: Services, agentIds: readonly string[], waiting?: readonly Wake[]): DueWork[] {
  const read = () => {
    const due = dueWork(services.db, agentIds, services.clock.now());
    if (due.length === 0) return [];
    const reminded = remindedTaskIds(
      services.db,
      due.flatMap(({ familyIds }) => familyIds),
    );
    // Read at once for all agents, since this runs whenever a turn starts or ends.
    const wakes = (waiting ?? services.wakes.waiting(agentIds)).filter((wake) => !isCheckIn(wake));
    const woken = new Set(wakes.map(({ agentId, taskId }) => `${agentId} ${taskId}`));
    return due.filter(
      ({ agentId, familyIds }) => !familyIds.some((id) => reminded.has(id) || woken.has(`${agentId} ${id}`)),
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
