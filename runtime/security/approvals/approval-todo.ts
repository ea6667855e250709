// The to-do with which the person is asked for a permission.

import { answerFields } from '../../../common/blocks/answers/answer-values.ts';
import { OstrelError } from '../../../common/errors.ts';
import { trimmed } from '../../../common/json.ts';
import { type ApprovalChoice, approvalChoices } from '../../../common/records/security-request.ts';
import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';
import { TasksRepo } from '../../tasks/store/tasks-repo.ts';
import { securityTodoRefusal } from '../call-refusals.ts';
import { personName } from '../gate/names.ts';

const clientIdPrefix = 'apr:';

export function approvalClientId(requestId: string): string {
  return `${clientIdPrefix}${requestId}`;
}

/** The id of the security request behind a to-do; nothing for any other task. */
export function approvalRequestOf(db: Database, taskId: string): string | undefined {
  const clientId = new TasksRepo(db).clientIdOf(taskId);
  return clientId?.startsWith(clientIdPrefix) ? clientId.slice(clientIdPrefix.length) : undefined;
}

/** For agents and scripts: whoever could reword or end this to-do could get anything allowed. */
export function checkNoApprovalTodo(services: Services, taskId: string): void {
  if (approvalRequestOf(services.db, taskId) === undefined) return;
  throw new OstrelError('forbidden', securityTodoRefusal(personName(services)));
}

export function approvalChoice(answer: unknown, declined: boolean): ApprovalChoice | undefined {
  if (declined) return 'decline';
  const { choices, choice, value } = answerFields(answer);
  const word = trimmed((Array.isArray(choices) ? choices[0] : undefined) ?? choice ?? value).toLowerCase();
  return approvalChoices.find((option) => option === word);
}
