import type { Task } from '../../../common/records/task.ts';
import { awaitedTaskIds } from '../../../common/tasks/cards/build-cards.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { memberDisplayName } from '../../org/names.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import type { Services } from '../../server/services.ts';
import { guarded } from '../../storage/log/log.ts';
import { recordChange } from '../work/undo/record-change.ts';
import { wakeOrNotify } from '../work/wake-or-notify.ts';
import { viewsOf } from './find-card.ts';

interface AnsweredCard {
  by: string;
  question: string;
  text: string;
  ask?: Task;
}

/** Ends a task's wait on the answer and writes the answer into its room. It may still wait on other tasks. */
export function releaseWaiting(s: Services, before: Task, { by, question, text, ask }: AnsweredCard): Task {
  const now = s.clock.now();
  const pending = viewsOf(s, awaitedTaskIds(before)).filter(({ id, status }) => id !== ask?.id && !isClosedStatus(status));
  const ids = pending.map(({ id }) => id);
  const released = s.tasks.mutate(before.id, (task) => {
    task.status = ids.length > 0 ? 'waiting' : 'open';
    task.waitingOn = ids.length > 0 ? { on: 'task', ids, why: 'Waiting on other tasks', since: now } : undefined;
    task.ledger.movedAt = now;
    recordChange(task, before, by, 'update', now);
  });

  const { id: taskId, status } = released;
  guarded(s.log, 'the card answer line was not written', () => {
    const conversationId = ensureTaskRoom(s, taskId, by).id;
    s.chats.send({ conversationId, authorId: by, authorKind: 'human', body: text, taskId, deliver: false });
  }, { taskId });
  const outcome = ids.length > 0 ? 'other tasks still pending' : 'no longer waiting';
  const details = { taskId, status };
  s.tasks.line(released, { type: 'note', text: `Answered: ${cutText(question, 80)} – ${outcome}`, details }, by);
  s.tasks.emit(released);
  return released;
}

/** Wakes each agent once. The asker, when only the ask's own quest waited, is reached by the ask's answer. */
export function wakeReleased(s: Services, released: Task[], { by, question, text, ask }: AnsweredCard): void {
  const agentsWork = released.filter(({ assigneeKind }) => assigneeKind === 'agent');
  for (const agentId of new Set(agentsWork.flatMap(({ assigneeId }) => assigneeId ?? []))) {
    const own = agentsWork.filter(({ assigneeId }) => assigneeId === agentId);
    const [first] = own;
    if (!first || (agentId === ask?.createdBy && own.every(({ id }) => id === ask.parentId))) continue;
    const named = own.map(({ id, title }) => `"${cutText(title, 80)}" (${id})`).join(', ');
    const note = [
      `${memberDisplayName(s, by)} answered "${cutText(question, 160)}": ${cutText(text, 600)}.`,
      own.length === 1 ? `My task ${named}.` : `My ${own.length} tasks: ${named}.`,
      'No longer waiting on this answer.',
    ].join(' ');
    wakeOrNotify(s, agentId, { reason: 'task', taskId: first.id, coalesceKey: `card:${(ask ?? first).id}`, note });
  }
}
