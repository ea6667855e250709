import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { RequestChoice } from '../../../common/records/security-request.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';
import type { AnswerInput } from '../../tasks/asks/answer-ask.ts';
import { callerScopeNow } from '../../visibility/caller.ts';
import { leadsCompany } from '../../visibility/partner.ts';
import { answerOnOwnPcs, type Said } from './answer-across-pcs.ts';
import { answerOption, refuseAnswer } from './answer-request.ts';

/** Answers the security request behind a to-do. The gate closes the to-do. */
export function answerRequestTodo(
  services: Pick<Services, 'db' | 'log' | 'host' | 'pcs' | 'security' | 'tasks' | 'devices'>,
  task: Task,
  requestId: string,
  { choice: given, said }: { choice: RequestChoice | undefined; said?: string },
  { by, onWay }: Pick<AnswerInput, 'by' | 'onWay'>,
): TaskView | undefined {
  // An agent's tool runs outside any remote call, where only `by` says who answers. Whoever was asked may lead no more.
  if (!leadsCompany(services, by)) refuseAnswer();
  if (!given) throw new OstrelError('bad_request', "Answer with one of the request's options.");
  const choice = answerOption(services, callerScopeNow(), given);
  try {
    services.security.answer(requestId, choice, { said });
  } catch (error) {
    if (!(error instanceof OstrelError) || error.code !== 'not_found') throw error;
    if (!isClosedStatus(task.status)) {
      const answered = answerElsewhere(services, task, requestId, { choice, said });
      answered.catch(() => {});
      onWay?.push(answered);
    }
  }
  return services.tasks.get(task.id);
}

async function answerElsewhere(
  services: Pick<Services, 'log' | 'pcs' | 'tasks' | 'devices'>,
  task: Task,
  requestId: string,
  answer: Said,
): Promise<void> {
  if ((await answerOnOwnPcs(services, requestId, answer)) || !services.tasks.repo.get(task.id)) return;
  const { choice } = answer;
  services.tasks.finish(
    task.id,
    { status: 'dropped', summary: 'No longer waiting', quiet: true, answer: { choice } },
    humanId,
  );
}
