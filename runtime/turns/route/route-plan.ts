import { isDeepStrictEqual } from 'node:util';
import { dropUndefined } from '../../../common/columns.ts';
import type { Message } from '../../../common/records/message.ts';
import { lastChars } from '../../../common/text/cut-text.ts';
import { threadOf } from '../../../common/threads.ts';
import type { PickedModel } from '../../models/chat-model-choice.ts';
import type { NextChoice } from '../../models/next-model.ts';
import { clearNextModelIf, takeNextRoute, wishesFor } from '../../models/next-model.ts';
import { worksApart } from '../../models/routing/policy/bond.ts';
import type { RouteRequest } from '../../models/routing/route-request.ts';
import type { Services } from '../../services.ts';
import type { TurnWork } from '../dispatch/claim-work.ts';
import { colleaguesOfTurn } from '../input/speakers.ts';
import { agentStanding } from './agent-standing.ts';
import { linesToRead } from './lines-to-read.ts';
import { turnPick } from './turn-pick.ts';

const focusLines = 20;
const focusChars = 4000;

/** What the router is asked for one turn, and the one-off wishes that went into the question. */
export interface RoutePlan {
  request: RouteRequest;
  choice?: NextChoice;
  /** What the person picked with the lines that the turn reads. */
  pick?: PickedModel;
}

export function routePlan(services: Services, work: TurnWork): RoutePlan {
  const { agent, conversationId, taskId } = work;
  const lines = linesToRead(services, work, focusLines);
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
    needs: lines.some(hasPicture) ? { vision: true } : undefined,
  };
  return withWishes(services, work, { request }, wishesOf(services, work));
}

type Wishes = Pick<RoutePlan, 'choice' | 'pick'>;

function wishesOf(services: Services, work: TurnWork): Wishes {
  const { effort, temperature, ...pick } = turnPick(services, work);
  const choice = wishesFor(services, work.agent.id, work.taskId);
  // What the person picked for their words goes before what the agent or its companion wishes.
  const theirs = dropUndefined({ effort, temperature, ...(effort && { by: 'person' }) });
  return { pick, choice: choice || effort || temperature !== undefined ? { ...choice, ...theirs } : undefined };
}

function withWishes(services: Services, work: TurnWork, plan: Pick<RoutePlan, 'request'>, wishes: Wishes): RoutePlan {
  const { agent } = work;
  const { pin: picked, free } = wishes.pick ?? {};
  const apart = picked !== undefined && worksApart(services, agent, picked);
  const thread = threadOf({ ...work, colleagues: colleaguesOfTurn(services, work), apart });
  const { previous, boundary } = agentStanding(services, agent.id, { thread, picked, choice: wishes.choice });
  return { ...wishes, request: { ...plan.request, previous, boundary, picked, apart, free } };
}

/** The same plan, unless a wish has come or gone since it was made. */
export function withCurrentWishes(services: Services, work: TurnWork, plan: RoutePlan): RoutePlan {
  const wishes = wishesOf(services, work);
  const isSame = isDeepStrictEqual(wishes, { choice: plan.choice, pick: plan.pick });
  return isSame ? plan : withWishes(services, work, plan, wishes);
}

/** The same plan, unless the turn now has lines to read that another model was picked for. */
export function withCurrentPick(services: Services, work: TurnWork, plan: RoutePlan): RoutePlan {
  const wishes = { choice: plan.choice, pick: turnPick(services, work) };
  return wishes.pick.pin === plan.request.picked ? plan : withWishes(services, work, plan, wishes);
}

/** For the start of the turn. A wish for a model waits until a new context lets it take effect. */
export function useUpWishes({ kv }: Services, { request: { agent, boundary }, choice }: RoutePlan): void {
  if (choice?.stepAt !== undefined) takeNextRoute(kv, agent.id, choice.stepAt);
  if (choice?.modelAt !== undefined && (boundary || choice.now)) clearNextModelIf(kv, agent.id, choice.modelAt);
}

export function hasPicture({ attachments }: Message): boolean {
  return attachments.some(({ mime }) => /^image\//i.test(mime));
}
