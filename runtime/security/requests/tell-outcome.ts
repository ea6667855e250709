import { isExternalId } from '../../../common/chats/external-ids.ts';
import { humanId } from '../../../common/ids.ts';
import { securityOrigin } from '../../../common/records/is-request.ts';
import { extentOf, requestStep, seriesText, type YesChoice } from '../../../common/records/security-request.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { wordsOfTurn } from '../../turns/input/words-of.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import { agentName } from '../gate/gate-names.ts';
import type { GateRequest } from '../gate/gate-request.ts';
import type { SecurityRequest } from './pending-requests.ts';

const maxSummary = 200;

/** The person sees in the chat that a step did not run, whatever the agent goes on to say. */
export function postBlockedLine(
  services: Pick<Services, 'log' | 'security' | 'agents' | 'chats'>,
  step: Pick<GateRequest, 'agentId' | 'agentName' | 'capability' | 'summary' | 'wish' | 'chatId'>,
  reason: string,
): void {
  const { agentId, chatId } = step;
  if (!chatId) return;
  const told = ownWish(services, step, chatId) ?? step.summary;
  const summary = brief(services.security.redact(told), maxSummary);
  const text = `Blocked: ${agentName(services, step)} – "${summary}" did not run (${reason}).`;
  const post = () => services.chats.status(chatId, { type: 'note', text, details: { blocked: true, agentId } });
  guarded(services.log, 'blocked line not posted', post, { chatId });
}

/** So that the chat tells what became of a step that waited. */
export function postAllowedLine(
  services: Pick<Services, 'log' | 'agents' | 'chats'>,
  request: SecurityRequest,
  choice: YesChoice,
): void {
  const { agentId, chatId } = request;
  if (!chatId) return;
  const { often, isForShown } = extentOf(choice);
  const more = isForShown && request.series ? `, and ${seriesText(request)} in this turn` : '';
  const told = ownWish(services, request, chatId) ?? requestStep(request);
  const text = `Allowed: ${agentName(services, request)} – "${brief(told, maxSummary)}" (${often}${more}).`;
  const post = () => services.chats.status(chatId, { type: 'note', text, details: { allowed: true, agentId } });
  guarded(services.log, 'allowed line not posted', post, { chatId });
}

/** Whom a step writes to, or what it cancels. Where others read along, it is told by its kind: that may be the owner's own. */
function ownWish(
  { chats }: Pick<Services, 'chats'>,
  { capability, wish }: Pick<GateRequest, 'capability' | 'wish'>,
  chatId: string,
): string | undefined {
  const isOwners = chats.members(chatId).every(({ kind, memberId }) => kind === 'agent' || memberId === humanId);
  return isOwners && capability !== 'commands' ? wish : undefined;
}

/** For a request on which no step waits any more. */
export function wakeAsker(
  services: Pick<Services, 'log' | 'wakes' | 'runs'>,
  request: SecurityRequest,
  note: string,
  after: 'answer' | 'settings',
): void {
  const { id, agentId, chatId, taskId, step, forPeople } = request;
  // A guest's agent works elsewhere: it was told to try again.
  if (isExternalId(agentId)) return;
  // One that came along with its agent from another PC has no run here; only the owner's do that.
  const isOwners = !step?.runId && !forPeople;
  const origin = chatId || taskId ? undefined : securityOrigin;
  const wake = () =>
    services.wakes.wake({
      agentId,
      reason: 'answer',
      note,
      coalesceKey: wakeKey(request),
      conversationId: chatId,
      taskId,
      origin,
      wokenBy: isOwners ? ownersWords : wordsOfTurn(services, step?.runId),
    });
  guarded(services.log, `security ${after} wake not queued`, wake, { id });
}

/** The step runs now, in a turn that another answer woke: a turn of its own would find nothing left to do. */
export function forgetWakes(
  { wakes }: Pick<Services, 'wakes'>,
  steps: readonly Pick<GateRequest, 'agentId' | 'chatId' | 'fingerprint'>[],
): void {
  for (const step of steps) wakes.cancelKey(step.agentId, wakeKey(step));
}

function wakeKey({ chatId = '', fingerprint }: Pick<GateRequest, 'chatId' | 'fingerprint'>): string {
  return `security:${chatId}:${fingerprint}`;
}
