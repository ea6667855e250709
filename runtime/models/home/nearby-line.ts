import { isDeepStrictEqual } from 'node:util';
import { agentIdsOf, hintFor } from '../../../common/chats/members.ts';
import type { ChatSettings } from '../../../common/records/conversation.ts';
import type { Message, ModelHint } from '../../../common/records/message.ts';
import type { Services } from '../../services.ts';
import { isNearbyTurn, pickedHome } from '../../visibility/words-nearby.ts';
import { chatModelHintFor, type ModelChoice, messageModelHint, type PickedModel } from '../chat-model-choice.ts';
import { modelsAway, staysNearbyOn } from '../routing/policy/bond.ts';
import { worksAtHome } from './home-chats.ts';

/**
 * What the person picked with a line for this agent. A model at home is for all who read there: none elsewhere is told of these
 * words, or of what answers them.
 */
export function pickOfLine(
  services: Pick<Services, 'runs' | 'chats' | 'accounts' | 'kv' | 'catalog'>,
  agentId: string,
  line: Message,
): PickedModel | undefined {
  const own = messageModelHint(services, line, agentId);
  if (own || line.authorId === agentId) return own;
  const { modelId, free, atHome } = line.meta.modelHint ?? {};
  if (free) return undefined;
  // What was written at home says so itself: another PC may not know the model.
  const writtenBy = line.meta.toldAtHome ?? pickedHome(services.runs.get(line.runId ?? ''));
  if (writtenBy) return { pin: writtenBy };
  const isHome =
    line.authorKind === 'human' && modelId && modelId !== 'auto' && (atHome || staysNearbyOn(services, modelId));
  return isHome ? { pin: modelId } : undefined;
}

/** A line that was said at home alone, or that an agent wrote there in answer. */
export function isNearbyLine(
  services: Pick<Services, 'runs' | 'chats' | 'accounts' | 'kv' | 'catalog'>,
  agentId: string,
  line: Message,
): boolean {
  // Older lines don't say so themselves.
  if (line.authorKind === 'agent')
    return line.meta.toldAtHome !== undefined || isNearbyTurn(services.runs.get(line.runId ?? ''));
  const { pin } = pickOfLine(services, agentId, line) ?? {};
  return pin !== undefined && (hintFor(line.meta.modelHint, agentId)?.atHome === true || staysNearbyOn(services, pin));
}

/** A pick says itself that its model is at home. */
export function withHome(
  services: Parameters<typeof staysNearbyOn>[0],
  hint: ModelHint | undefined,
): ModelHint | undefined {
  return hint?.modelId && staysNearbyOn(services, hint.modelId) ? { ...hint, atHome: true } : hint;
}

/** What is picked for the agents that a line addresses. Who has no model of their own there answers on the first one's. */
export function hintsOfLine(
  services: Parameters<typeof staysNearbyOn>[0],
  settings: ChatSettings,
  agentIds: readonly string[],
  choice: ModelChoice,
): ModelHint | undefined {
  const hintOf = (id: string) => withHome(services, chatModelHintFor(settings, id, choice));
  const [firstId = '', ...otherIds] = agentIds;
  const first = hintOf(firstId);
  const others = otherIds.flatMap((id) => {
    const own = hintOf(id);
    // Words for a model at home are for none elsewhere.
    const isOwnModel = own?.modelId !== undefined && (own.atHome || !first?.atHome);
    const { modelId: _, pinned: __, ...rest } = own ?? {};
    const hint = isOwnModel ? own : { ...first, ...rest };
    return isDeepStrictEqual(hint, first ?? {}) ? [] : [[id, hint] as const];
  });
  return others.length > 0 ? { ...first, others: Object.fromEntries(others) } : first;
}

/** Said to an agent at home alone whose other work goes further. */
export function isForHomeAlone(
  services: Pick<Services, 'runs' | 'chats' | 'accounts' | 'kv' | 'catalog' | 'settings' | 'agents'>,
  line: Message,
): boolean {
  const agents = agentIdsOf(services.chats.members(line.conversationId)).flatMap((id) => services.agents.get(id) ?? []);
  return (
    line.meta.modelHint !== undefined &&
    agents.some((agent) => isNearbyLine(services, agent.id, line) && !worksAtHome(services, agent)) &&
    modelsAway(services)
  );
}
