import { isDeepStrictEqual } from 'node:util';
import { dropUndefined } from '../../../common/columns.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Route } from '../../../common/records/route.ts';
import { lastChars } from '../../../common/text/cut-text.ts';
import { threadOf } from '../../../common/threads.ts';
import { chatModelHint, messageModelHint, type PickedModel } from '../../models/chat-model-choice.ts';
import { worksAtHome } from '../../models/home/home-chats.ts';
import { pickOfLine } from '../../models/home/nearby-line.ts';
import { clearNextModelIf, type NextChoice, takeNextRoute, wishesFor } from '../../models/next-model.ts';
import { modelStance } from '../../models/routing/model-stance.ts';
import { modelsAway, staysNearbyOn, worksApart } from '../../models/routing/policy/bond.ts';
import type { RouteRequest } from '../../models/routing/route-request.ts';
import type { Services } from '../../services.ts';
import { rulesOfReason } from '../../tasks/wakes/wake.ts';
import type { TurnWork } from '../dispatch/claim-work.ts';
import { colleaguesOfTurn } from '../input/speakers.ts';
import { sessionBoundary } from '../sessions/session-boundary.ts';
import { homeOfNews } from './home-of-work.ts';
import { linesToRead } from './lines-to-read.ts';

const focusLines = 20;
const focusChars = 4000;
const runsLookedAt = 50;
const linesLookedAt = 200;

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

/** The same plan, unless the turn now has lines to read that another model was picked for. A part reads none. */
export function withCurrentPick(services: Services, work: TurnWork, plan: RoutePlan): RoutePlan {
  if (work.split) return plan;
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

interface About {
  thread: string;
  /** The model that the person picked for the coming turn. */
  picked?: string;
  choice?: NextChoice;
}

/** Where the agent stands when the router is asked for its next turn. */
export function agentStanding(
  services: Services,
  agentId: string,
  { thread, picked, choice }: About,
): Pick<RouteRequest, 'previous' | 'boundary'> {
  const { at, on } = sessionBoundary(services, agentId, thread);
  const runs = services.runs.listTopLevel(agentId, runsLookedAt);
  const last = runs.find(({ status, model }) => status !== 'running' && model);
  // From a model that was picked for some words, the agent goes back to its own as soon as they are answered.
  const isBack = !picked && last?.route?.bound === 'model' && last.model === on;
  return { previous: modelStance(runs, choice, { on: isBack ? undefined : on }), boundary: at || isBack };
}

/**
 * What the person picked with the lines that the turn will read. A turn reads them all, so of several models one that
 * keeps the words nearby goes first.
 */
function turnPick(services: Services, work: TurnWork): PickedModel {
  const { agent, conversationId, reason, split, linesWait } = work;
  const home = split ? undefined : work.wakes.flatMap((wake) => homeOfNews(services, wake) ?? [])[0];
  if (home) return { pin: home };
  if (!conversationId || split || linesWait) return {};
  const unread = linesToRead(services, work, linesLookedAt).flatMap(
    (line) => pickForReader(services, agent, line) ?? [],
  );
  const hints =
    unread.length > 0 || !rulesOfReason(reason).goesOn ? unread : [chatModelHint(services, conversationId, agent.id)];
  const models = hints.flatMap(({ pin }) => pin ?? []);
  const pin = models.find((id) => staysNearbyOn(services, id)) ?? models.at(-1);
  return dropUndefined({ ...hints.at(-1), pin, free: pin ? undefined : hints.at(-1)?.free });
}

/** An agent whose own model is at home reads there what was said to another's. */
function pickForReader(services: Services, agent: Agent, line: Message): PickedModel | undefined {
  const isHome = worksAtHome(services, agent) || !modelsAway(services);
  return isHome ? messageModelHint(services, line, agent.id) : pickOfLine(services, agent.id, line);
}

/** Whether a line after that one is for a model which the turn does not run on. */
export function namesOtherModel(
  services: Services,
  { work, route }: { work: TurnWork; route: Pick<Route, 'modelId'> },
  conversationId: string,
  afterSeq: number,
): boolean {
  const { chats, catalog } = services;
  const picks = chats
    .messages(conversationId, { afterSeq, limit: linesLookedAt })
    .flatMap((line) => pickForReader(services, work.agent, line)?.pin ?? []);
  return picks.some((pin) => (catalog.index().findModel(pin)?.id ?? pin) !== route.modelId);
}
