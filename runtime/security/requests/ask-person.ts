import { statSync } from 'node:fs';
import { dirname } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { newId } from '../../../common/ids.ts';
import { maxRequestSummary, type RequestPlace } from '../../../common/records/security-request.ts';
import { appKey, permissionLabels } from '../../../common/security/security-settings.ts';
import { countOf, firstChars } from '../../../common/text/cut-text.ts';
import { visibleLine, visibleText } from '../../../common/text/visible-text.ts';
import { normalizeHost } from '../../../common/web-hosts.ts';
import type { Services } from '../../services.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { isAskedEachTime } from '../gate/colleague-rights.ts';
import { agentName, gateNames } from '../gate/gate-names.ts';
import type { GateRequest, GateStep } from '../gate/gate-request.ts';
import { allowedNote, declinedText, earlierOnceNote, notAnsweredText, spentText } from '../gate/gate-texts.ts';
import { realPathReadings } from '../real-path.ts';
import type { PendingRequests, SecurityRequest, WaitOutcome } from './pending-requests.ts';
import { closeRequestTodo, lostItsTodo, makeRequestTodo } from './request-todo.ts';

/** More than the longest command. */
const maxText = 48_000;

/** Asks, unless an earlier "Allow once" is left for this step. `text` tells the agent how it ended. */
export async function waitForPerson(
  services: Services,
  pending: PendingRequests,
  asked: GateRequest,
  { bySecure, waitMs }: { bySecure: boolean; waitMs: number },
): Promise<{ outcome: WaitOutcome; text: string }> {
  const names = gateNames(services);
  if (pending.take(asked.agentId, asked.fingerprint)) return { outcome: 'once', text: earlierOnceNote(names) };
  const request = openRequest(services, pending, asked, bySecure);
  const waiting = pending.wait(request.id, waitMs, asked);
  showWait(services, pending, asked.runId);
  const outcome = await waiting;
  showWait(services, pending, asked.runId);
  switch (outcome) {
    case 'decline':
      return { outcome, text: declinedText(names, request) };
    case 'waiting':
      return { outcome, text: notAnsweredText(names, request, bySecure) };
    case 'spent':
      return { outcome, text: spentText(names, request) };
    default:
      return { outcome, text: allowedNote(names, request, outcome) };
  }
}

function showWait({ turns }: Services, pending: PendingRequests, runId: string | undefined): void {
  if (runId) turns.showWait(runId, pending.heldBy(runId)?.todoId);
}

/** The request that this step waits on: that of an equal step, or a new one with its to-do. */
function openRequest(
  services: Services,
  pending: PendingRequests,
  asked: GateRequest,
  bySecure: boolean,
): SecurityRequest {
  const earlier = pending.find(asked.agentId, asked.fingerprint);
  if (earlier && !lostItsTodo(services, earlier)) return earlier;
  if (earlier) pending.settle(earlier.id, 'waiting');

  const request = newRequest(services, asked, bySecure);
  services.db.tx(() => {
    for (const pushedOut of pending.add(request)) closeRequestTodo(services, pushedOut, 'decline', 'No longer waiting');
    const todoId = makeRequestTodo(services, request);
    if (todoId) pending.setTodo(request.id, todoId);
  });
  services.log.info('security request', { id: request.id, agentId: request.agentId, capability: request.capability });
  return request;
}

/** The chat and the task that a step belongs to. */
export function whereFrom({ runs }: Services, request: GateRequest): Pick<GateRequest, 'chatId' | 'taskId'> {
  const { agentId, chatId, taskId, runId } = request;
  if (chatId || taskId || !runId) return { chatId, taskId };
  const run = attempt(() => runs.get(runId));
  return run?.agentId === agentId ? { chatId: run.conversationId, taskId: run.taskId } : {};
}

function newRequest(services: Services, asked: GateRequest, bySecure: boolean): SecurityRequest {
  const { agentId, capability, fingerprint, given = '', path, app, site, web, mailbox, login, runId } = asked;
  const at = services.clock.now();
  const view = colleagueView(services, runId);
  return dropUndefined<SecurityRequest>({
    id: newId('apr', at),
    agentId,
    agentName: agentName(services, asked),
    at,
    capability,
    summary: visibleLine(services.security.redact(asked.summary), maxRequestSummary) || permissionLabels[capability],
    text: shownText(services.security.redact(given)) || undefined,
    place: requestPlace(asked, services.paths.workspace),
    forPeople: view?.names,
    onceOnly: (view && (asked.mailbox !== undefined || isAskedEachTime(capability, view.people))) || undefined,
    ...whereFrom(services, asked),
    fingerprint,
    bySecure: bySecure || undefined,
    step: dropUndefined({ path, app, site, web, mailbox, login, runId }),
  });
}

/** That something is missing stands first, where it cannot be overlooked. */
function shownText(given: string): string {
  const text = visibleText(firstChars(given, maxText)).trim();
  const missing = given.length - maxText;
  return missing > 0
    ? `[Too long to be shown whole: the last ${countOf(missing, 'character')} are missing]\n${text}`
    : text;
}

/** What "Always: <place>" would open; never a whole drive. */
function requestPlace(
  { capability, path, site = '', app = '', login }: GateStep,
  workspace: string,
): RequestPlace | undefined {
  const placeOf = (kind: RequestPlace['kind'], value: string) => (value ? { kind, value } : undefined);
  if (login) return placeOf('login', `${login.label} on ${login.site}`);
  if (capability === 'web') return placeOf('site', normalizeHost(site));
  if (capability === 'computer') return placeOf('app', appKey(app));
  if (!path || (capability !== 'read' && capability !== 'write')) return undefined;
  // The button must name the place that the answer opens, and a path with two meanings has no such place.
  const [real, other] = realPathReadings(path, workspace);
  if (!real || other) return undefined;
  const folder = attempt(() => statSync(real).isDirectory()) ? real : dirname(real);
  return folder === dirname(folder) ? undefined : placeOf('folder', folder);
}
