import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { type ApprovalChoice, approvalLabel } from '../../../common/records/security-request.ts';
import { securitySettings } from '../../../common/settings/section-readers.ts';
import type { Services } from '../../services.ts';
import type { Approvals, SecurityRequest } from '../approvals/approvals.ts';
import { withChangeAuthor } from '../changes/change-author.ts';
import { answerWakeNote, settingsWakeNote } from './gate-texts.ts';
import { gateNames, personName } from './names.ts';
import { closeRequestTodo } from './request-todo.ts';
import { postBlockedLine, wakeAsker } from './tell-outcome.ts';
import { widenSecurity } from './widen-security.ts';

/** The person's answer. When the settings cannot be saved, the request goes on waiting. */
export function answerRequest(
  services: Services,
  approvals: Approvals,
  id: string,
  choice: ApprovalChoice,
): SecurityRequest {
  const request = approvals.get(id);
  if (!request) throw new OstrelError('not_found', 'This request is no longer waiting.', { details: { id } });
  if (choice === 'place' && !request.place) throwBadRequest('This request names no place.');
  if (choice === 'setting' || choice === 'place') openForGood(services, request, choice);

  // Together, or a crash would leave a request answered whose agent never hears of it.
  services.db.tx(() => {
    const waited = approvals.settle(id, choice)?.waited;
    const names = gateNames(services);
    if (choice === 'once' && !waited) approvals.grant(request.agentId, request.fingerprint);
    closeRequestTodo(services, request, choice, approvalLabel(request, choice));
    if (choice === 'decline') postBlockedLine(services, request, `${names.person} declined it`);
    if (!waited) wakeAsker(services, request, answerWakeNote(names, request, choice), 'answer');
  });
  return request;
}

/** Lets go of the requests that the settings allow now, with one wake for each agent, chat and task. */
export function releaseOpened(services: Services, approvals: Approvals): void {
  const { security, db } = services;
  const opened = approvals
    .list()
    .filter(({ agentId, capability, step }) => step && security.check({ ...step, agentId, capability }) === 'open');
  if (opened.length === 0) return;
  const byTrust = security.current().mode === 'trust';
  db.tx(() => {
    const unheard = new Map<string, [SecurityRequest, ...SecurityRequest[]]>();
    for (const request of opened) {
      const waited = approvals.settle(request.id, 'opened')?.waited;
      closeRequestTodo(services, request, 'setting', byTrust ? 'Trust AI allows it' : 'Settings allow it now');
      if (waited) continue;
      const key = JSON.stringify([request.agentId, request.chatId, request.taskId]);
      const group = unheard.get(key);
      unheard.set(key, group ? [...group, request] : [request]);
    }
    for (const group of unheard.values()) {
      wakeAsker(services, group[0], settingsWakeNote(gateNames(services), group, byTrust), 'settings');
    }
  });
}

function openForGood(services: Services, { capability, place }: SecurityRequest, choice: 'setting' | 'place'): void {
  const { settings } = services;
  const section = securitySettings(settings.get());
  const patch = { security: widenSecurity(section, capability, choice === 'place' ? place : undefined) };
  withChangeAuthor({ kind: 'person', name: personName(services) }, patch, () => settings.update(patch));
}
