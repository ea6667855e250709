import type { Task } from '../../../common/records/task.ts';
import { recordChange } from '../../../common/tasks/changes.ts';
import { agentOwnerOf } from '../../../common/tasks/task-state.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { guarded } from '../../../machine/log/log.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import type { Services } from '../../services.ts';
import { wordsOfTasks } from '../../turns/input/words-of.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { awaitedIds, openAmong } from '../work/structure/dependencies.ts';
import { titleAndId } from '../work/texts.ts';
import { wakeOrNotify } from '../work/wake-or-notify.ts';

interface AnsweredCard {
  by: string;
  question: string;
  text: string;
  ask?: Task;
}

/** Ends a task's wait on the answer and writes the answer into its room. It may still wait on other tasks. */
export function releaseWaiting(services: Services, before: Task, { by, question, text, ask }: AnsweredCard): Task {
  const ids = openAmong(services, awaitedIds(before)).flatMap(({ id }) => (id === ask?.id ? [] : id));
  const released = services.tasks.mutate(before.id, (task, now) => {
    task.status = ids.length > 0 ? 'waiting' : 'open';
    task.waitingOn = ids.length > 0 ? { on: 'task', ids, why: 'Waiting on other tasks', since: now } : undefined;
    task.ledger.movedAt = now;
    recordChange(task, before, by, 'update', now);
  });

  const { id: taskId, status } = released;
  guarded(
    services.log,
    'the card answer line was not written',
    () => {
      const conversationId = ensureTaskRoom(services, taskId, by).id;
      services.chats.send({
        conversationId,
        authorId: by,
        body: text,
        taskId,
        meta: { withTask: true },
        deliver: false,
      });
    },
    { taskId },
  );
  const outcome = ids.length > 0 ? 'other tasks still pending' : 'no longer waiting';
  services.tasks.line(released, { text: `Answered: ${cutText(question, 80)} – ${outcome}`, details: { status } }, by);
  services.tasks.emit(released);
  return released;
}

/** Wakes each agent once. The asker, when only the ask's own quest waited, is reached by the ask's answer. */
export function wakeReleased(services: Services, released: Task[], { by, question, text, ask }: AnsweredCard): void {
  for (const agentId of new Set(released.flatMap((task) => agentOwnerOf(task) ?? []))) {
    const own = released.filter((task) => agentOwnerOf(task) === agentId);
    const [first] = own;
    if (!first || (agentId === ask?.createdBy && own.every(({ id }) => id === ask.parentId))) continue;
    const named = own.map((task) => titleAndId(task, 80)).join(', ');
    const note = [
      `${memberDisplayName(services, by)} answered "${cutText(question, 160)}": ${text}.`,
      own.length === 1 ? `My task ${named}.` : `My ${own.length} tasks: ${named}.`,
      'No longer waiting on this answer.',
    ].join(' ');
    const about = { taskId: first.id, key: `card:${(ask ?? first).id}`, wokenBy: wordsOfTasks(ask ?? first, ...own) };
    wakeOrNotify(services, agentId, { ...about, reason: 'task', note });
  }
}
