import { humanId, systemId } from '../../../common/ids.ts';
import { type ApprovalChoice, approvalOptions, securityOrigin } from '../../../common/records/security-request.ts';
import { permissionLabels } from '../../../common/security/security-settings.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { approvalClientId } from '../approvals/approval-todo.ts';
import type { SecurityRequest } from '../approvals/approvals.ts';
import { pcName } from './names.ts';

const maxTitle = 200;

/** Gives the to-do's id. Without a to-do the request still waits in Settings › Security. */
export function makeRequestTodo(services: Services, request: SecurityRequest, given: string): string | undefined {
  const { id, agentName, summary, place, chatId, taskId } = request;
  const forSite =
    place?.kind === 'site' && `${agentName} wants to open ${place.value} for the first time. Allow this site?`;
  const create = () =>
    services.tasks.create(
      {
        title: cutText(forSite || `${agentName} asks: ${summary}`, maxTitle),
        assigneeKind: 'human',
        widget: { type: 'choice', question: forSite || `${agentName}: ${summary}`, options: approvalOptions(request) },
        notes: presentTexts([given, whyAsked(pcName(services), request)]).join('\n\n'),
        createdBy: systemId,
        priority: 1,
        origin: securityOrigin,
      },
      { clientId: approvalClientId(id), runtimeWidget: true, askedIn: chatId ?? taskId, askedFor: taskId },
    ).id;
  return guarded(services.log, 'security request to-do not made', create, { id });
}

export function closeRequestTodo(
  { tasks, log }: Services,
  { todoId }: SecurityRequest,
  choice: ApprovalChoice,
  summary: string,
): void {
  if (!todoId) return;
  const status = choice === 'decline' ? 'dropped' : 'done';
  const close = () =>
    tasks.repo.get(todoId) && tasks.finish(todoId, { status, summary, answer: { choice }, quiet: true }, humanId);
  guarded(log, 'security request to-do not closed', close, { todoId });
}

/** The to-do was deleted or ended without an answer, so the person no longer sees the request among their tasks. */
export function lostItsTodo({ tasks }: Services, { todoId }: SecurityRequest): boolean {
  if (!todoId) return false;
  const todo = tasks.repo.get(todoId);
  return !todo || isClosedStatus(todo.status);
}

function whyAsked(pc: string, { bySecure, capability }: SecurityRequest): string {
  return bySecure
    ? `Secure mode is on for ${pc}, so Tamsel asks you first. In Trust AI mode the team does this alone – change it in [Settings › Security](#/settings/security).`
    : `${permissionLabels[capability]} is closed on ${pc} until you answer.`;
}
