import { summaryLine } from '../../../common/blocks/answers/answer-text.ts';
import { type Decline, declineText, readDecline } from '../../../common/blocks/answers/decline.ts';
import { OstrelError } from '../../../common/errors.ts';
import { isPersonId } from '../../../common/ids.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { assigneeOf, isClosedStatus } from '../../../common/tasks/task-state.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { returnTask } from '../work/giving/give-task.ts';
import { type AnsweredAsk, answerLineId, postAnswer } from './post-answer.ts';

/**
 * "Can't do this…": the to-do goes back to whoever gave it. One that an agent asked for is dropped, and its quest and that agent
 * are told. Declining again changes nothing.
 */
export function declineTodo(services: Services, ask: AnsweredAsk, decline: Decline): TaskView {
  const task = ask.task && services.tasks.get(ask.task.id);
  if (!task) throw new OstrelError('bad_request', 'Only a to-do can be declined.');
  if (task.status === 'dropped' && readDecline(task.result?.answer)) return task;
  if (task.assigneeKind !== 'human') throw new OstrelError('bad_request', 'Only to-dos can be declined.');
  if (isClosedStatus(task.status)) throw new OstrelError('conflict', 'This to-do is already finished.');

  const isTheirs = assigneeOf(task) === ask.by;
  if (isPersonId(ask.by) && !isTheirs) return task;
  // On a member's PC it is a view: the company gives it back.
  const returned = isTheirs && !task.ofCompany && returnTask(services, task, 'declined', ask.by, decline.reason);
  if (returned) return returned;

  const text = declineText(decline.reason);
  const posted = {
    ...ask,
    conversationId: ask.conversationId ?? task.conversationId,
    text,
    summary: summaryLine(text),
    question: task.title,
    receiptKey: ask.blockKey,
    files: [],
    wake: true,
  };
  // Together, or a crash would leave a dropped to-do whose asker never hears of it.
  const dropped = services.db.tx(() => {
    const view = dropDeclined(services, task, decline, ask.by, answerLineId(posted));
    postAnswer(services, posted);
    return view;
  });
  return services.tasks.get(task.id) ?? dropped;
}

function dropDeclined({ tasks }: Services, task: Task, decline: Decline, by: string, said?: string): TaskView {
  const because = (reason = '') => reason && `: ${reason}`;
  const quest = task.parentId ? tasks.get(task.parentId) : undefined;
  if (quest && quest.assigneeKind !== 'human' && !isClosedStatus(quest.status)) {
    const fact = `The person declined "${cutText(task.title, 80)}"${because(decline.reason)}. I find a way without them.`;
    tasks.update(quest.id, { fact }, by);
  }
  const summary = `Declined${because(cutText(decline.reason ?? '', 200))}`;
  return tasks.finish(
    task.id,
    { status: 'dropped', summary, evidence: [{ kind: 'note', label: summary }], answer: decline, said },
    by,
  );
}
