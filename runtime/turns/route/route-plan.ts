import { isDeepStrictEqual } from 'node:util';
import type { Message } from '../../../common/records/message.ts';
import { lastChars } from '../../../common/text/cut-text.ts';
import { threadOf } from '../../../common/threads.ts';
import type { NextChoice } from '../../models/next-model.ts';
import { clearNextModelIf, takeNextRoute, wishesFor } from '../../models/next-model.ts';
import { modelStance } from '../../models/routing/model-stance.ts';
import type { RouteRequest } from '../../models/routing/route-request.ts';
import { readSeqOf } from '../../org/agent-texts/unread.ts';
import type { Services } from '../../services.ts';
import type { TurnWork } from '../dispatch/claim-work.ts';
import { colleaguesOfTurn } from '../input/speakers.ts';
import { sessionBoundary } from '../sessions/session-boundary.ts';

const runsLookedAt = 30;
const focusLines = 20;
const focusChars = 4000;

/** What the router is asked for one turn, and the one-off wishes that went into the question. */
export interface RoutePlan {
  request: RouteRequest;
  choice?: NextChoice;
  /** The model of the agent's engine session. */
  on?: string;
}

export function routePlan(services: Services, work: TurnWork): RoutePlan {
  const { agent, conversationId, taskId } = work;
  const lines = unreadLines(services, work, focusLines);
  const choice = wishesFor(services, agent.id, taskId);
  const { at, on } = sessionBoundary(
    services,
    agent.id,
    threadOf({ ...work, colleagues: colleaguesOfTurn(services, work) }),
  );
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
    needs: lines.some(hasPicture) ? { vision: true } : undefined,
  };
  return { request, choice, on };
}

/** The same plan, unless a wish has come or gone since it was made. */
export function withCurrentWishes(services: Services, { agent, taskId }: TurnWork, plan: RoutePlan): RoutePlan {
  const choice = wishesFor(services, agent.id, taskId);
  if (isDeepStrictEqual(choice, plan.choice)) return plan;
  const previous = modelStance(services.runs.listTopLevel(agent.id, runsLookedAt), choice, plan);
  return { ...plan, choice, request: { ...plan.request, previous } };
}

/** For the start of the turn. A wish for a model waits until a new context lets it take effect. */
export function useUpWishes({ kv }: Services, { request: { agent, boundary }, choice }: RoutePlan): void {
  if (choice?.stepAt !== undefined) takeNextRoute(kv, agent.id, choice.stepAt);
  if (choice?.modelAt !== undefined && (boundary || choice.now)) clearNextModelIf(kv, agent.id, choice.modelAt);
}

/** What others wrote among the newest lines of the turn's chat, and the agent has not read. */
export function unreadLines(services: Services, { agent, conversationId }: TurnWork, limit: number): Message[] {
  if (!conversationId) return [];
  const readSeq = readSeqOf(services, agent.id, conversationId);
  return services.chats
    .messages(conversationId, { limit })
    .filter(({ seq, authorId }) => seq > readSeq && authorId !== agent.id);
}

export function hasPicture({ attachments }: Message): boolean {
  return attachments.some(({ mime }) => /^image\//i.test(mime));
}
