import { dropUndefined } from '../../../common/columns.ts';
import type { Message } from '../../../common/records/message.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { lastChars } from '../../../common/text/cut-text.ts';
import { threadOf } from '../../../common/threads.ts';
import { messageModelHint } from '../../models/chat-model-choice.ts';
import type { NextChoice } from '../../models/next-model.ts';
import { clearNextModelIf, nextModelChoice, takeNextRoute } from '../../models/next-model.ts';
import { modelStance } from '../../models/routing/model-stance.ts';
import type { RouteRequest } from '../../models/routing/route-request.ts';
import { ifBuilt } from '../../not-built.ts';
import { readSeqOf } from '../../org/agent-texts/unread.ts';
import type { Services } from '../../services.ts';
import type { TurnWork } from '../dispatch/claim-work.ts';
import { sessionBoundary } from '../sessions/session-boundary.ts';

const runsLookedAt = 30;
const focusLines = 20;
const focusChars = 4000;

/** What the router is asked for one turn, and the one-off wishes that went into the question. */
export interface RoutePlan {
  request: RouteRequest;
  choice?: NextChoice;
}

export function routePlan(services: Services, work: TurnWork): RoutePlan {
  const { agent, conversationId, taskId } = work;
  const isStale = (id: string) => isClosedStatus(services.tasks.repo.get(id)?.status ?? 'dropped');
  const lines = unreadLines(services, work);
  const wished = nextModelChoice(services.kv, agent.id, taskId, isStale);
  const picked = composerChoice(services, agent.id, lines);
  const choice = picked ? { ...wished, ...picked } : wished;
  const { at, on } = sessionBoundary(services, agent.id, threadOf(work));
  const focus = [
    taskId && services.tasks.repo.get(taskId)?.title,
    ...work.wakes.map(({ note }) => note),
    ...lines.map(({ body }) => lastChars(body, focusChars)),
  ];
  const request: RouteRequest = {
    agent,
    conversationId,
    taskId,
    mode: services.modes.get(agent.mode),
    text: lastChars(focus.filter(Boolean).join('\n'), focusChars),
    previous: modelStance(services.runs.listTopLevel(agent.id, runsLookedAt), choice, { on }),
    boundary: at,
    // The model that the person picked for these very lines is not overruled.
    needs: !picked?.modelId && lines.some(hasPicture) ? { vision: true } : undefined,
  };
  return { request, choice };
}

/** For the start of the turn. A wish for a model waits until a new context lets it take effect. */
export function useUpWishes({ kv }: Services, { request: { agent, boundary }, choice }: RoutePlan): void {
  if (choice?.stepAt !== undefined) takeNextRoute(kv, agent.id, choice.stepAt);
  if (choice?.modelAt !== undefined && (boundary || choice.now)) clearNextModelIf(kv, agent.id, choice.modelAt);
}

function unreadLines(services: Services, { agent, conversationId }: TurnWork): Message[] {
  if (!conversationId) return [];
  const readSeq = readSeqOf(services, agent.id, conversationId);
  return services.chats
    .messages(conversationId, { limit: focusLines })
    .filter(({ seq, authorId }) => seq > readSeq && authorId !== agent.id);
}

function hasPicture({ attachments }: Message): boolean {
  return attachments.some(({ mime }) => /^image\//i.test(mime));
}

/** The companion turns what the person picked in the composer into a wish. Without one, the pick holds as it is. */
function composerChoice(services: Services, agentId: string, lines: Message[]): NextChoice | undefined {
  const line = ifBuilt(services.subconscious) ? undefined : lines.findLast(({ meta }) => meta.modelHint);
  const { pin, effort, temperature } = (line && messageModelHint(services, line, agentId)) ?? {};
  const choice = dropUndefined({ modelId: pin, now: pin ? true : undefined, effort, temperature });
  return Object.keys(choice).length > 0 ? choice : undefined;
}
