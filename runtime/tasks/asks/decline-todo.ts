import { summaryLine } from '../../../common/blocks/answers/answer-text.ts';
import { type Decline, declineText, readDecline } from '../../../common/blocks/answers/decline.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { type AnsweredAsk, postAnswer } from './post-answer.ts';

/** "Can't do this…": drops the to-do, and tells its quest and the agent that asked. Declining again changes nothing. */
export function declineTodo(services: Services, ask: AnsweredAsk, decline: Decline): TaskView {
  const task = ask.task && services.tasks.get(ask.task.id);
  if (!task) throw new OstrelError('bad_request', 'Only a to-do can be declined.');
  if (task.status === 'dropped' && readDecline(task.result?.answer)) return task;
  if (task.assigneeKind !== 'human') throw new OstrelError('bad_request', 'Only to-dos can be declined.');
  if (isClosedStatus(task.status)) throw new OstrelError('conflict', 'This to-do is already finished.');

  const text = declineText(decline.reason);
  // Together, or a crash would leave a dropped to-do whose asker never hears of it.
  const dropped = services.db.tx(() => {
    const view = dropDeclined(services, task, decline, ask.by);
    postAnswer(services, {
      ...ask,
      conversationId: ask.conversationId ?? task.conversationId,
      text,
      summary: summaryLine(text),
      question: task.title,
      receiptKey: ask.blockKey,
      files: [],
      wake: true,
    });
    return view;
  });
  return services.tasks.get(task.id) ?? dropped;
}

function dropDeclined({ tasks }: Services, task: Task, decline: Decline, by: string): TaskView {
  const because = decline.reason ? `: ${cutText(decline.reason, 200)}` : '';
  const quest = task.parentId ? tasks.get(task.parentId) : undefined;
  if (quest && quest.assigneeKind !== 'human' && !isClosedStatus(quest.status)) {
    const fact = `The person declined "${cutText(task.title, 80)}"${because}. I find a way without them.`;
    tasks.update(quest.id, { fact }, by);
  }
  const summary = `Declined${because}`;
  return tasks.finish(
    task.id,
    { status: 'dropped', summary, evidence: [{ kind: 'note', label: summary }], answer: decline },
    by,
  );
}
