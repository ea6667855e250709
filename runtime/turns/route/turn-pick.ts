import { dropUndefined } from '../../../common/columns.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Route } from '../../../common/records/route.ts';
import type { PickedModel } from '../../models/chat-model-choice.ts';
import { chatModelHint, messageModelHint } from '../../models/chat-model-choice.ts';
import { worksAtHome } from '../../models/home/home-chats.ts';
import { pickOfLine } from '../../models/home/nearby-line.ts';
import { modelsAway, staysNearbyOn } from '../../models/routing/policy/bond.ts';
import type { Services } from '../../services.ts';
import type { WakeReason } from '../../tasks/wakes/wake.ts';
import type { TurnWork } from '../dispatch/claim-work.ts';
import { homeOfWork } from './home-of-work.ts';
import { linesToRead } from './lines-to-read.ts';

const linesLookedAt = 200;
/** Work that goes on from the person's newest line, though that was read before. */
const follows: readonly WakeReason[] = ['answer', 'message', 'manual', 'child', 'retry', 'split'];

/**
 * What the person picked with the lines that the turn will read. A turn reads them all, so of several models one that
 * keeps the words nearby goes first.
 */
export function turnPick(services: Services, work: TurnWork): PickedModel {
  const { agent, conversationId, reason, split, linesWait } = work;
  const home = split ? undefined : work.wakes.flatMap((wake) => homeOfWork(services, wake) ?? [])[0];
  if (home) return { pin: home };
  if (!conversationId || split || linesWait) return {};
  const unread = linesToRead(services, work, linesLookedAt).flatMap(
    (line) => pickForReader(services, agent, line) ?? [],
  );
  const hints =
    unread.length > 0 || !follows.includes(reason) ? unread : [chatModelHint(services, conversationId, agent.id)];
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
