import { agentIdsOf } from '../../../../common/chats/members.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../../common/errors.ts';
import { humanId } from '../../../../common/ids.ts';
import { isPlainObject } from '../../../../common/json.ts';
import type { ModelPolicy } from '../../../../common/models/model-policy.ts';
import { withEntriesOf } from '../../../org/chats/entries-of-agent.ts';
import type { Services } from '../../../services.ts';
import { defaultPolicyPlace } from './effective-policy.ts';
import { validatePolicy } from './validate-policy.ts';

/** One agent in one chat, one agent, or with neither all agents. */
interface PolicyTarget {
  agentId?: string;
  conversationId?: string;
}

export function setModelPolicy(
  services: Pick<Services, 'clock' | 'kv' | 'settings' | 'agents' | 'chats'>,
  target: PolicyTarget,
  value: unknown,
  by = humanId,
): void {
  const policy = validatePolicy(value);
  if (target.conversationId) setInChat(services, target.conversationId, target.agentId, policy);
  else if (target.agentId) setForAgent(services, target.agentId, policy, by);
  // For the company "auto" is a choice as well: it takes the Work model away.
  else setForCompany(services, isPlainObject(value) && value.pin === 'auto' ? { ...policy, pin: 'auto' } : policy);
}

function setForCompany(
  { settings, kv, clock }: Pick<Services, 'clock' | 'kv' | 'settings'>,
  { pin, costMode, pinBy: _, ...rest }: ModelPolicy,
): void {
  if (pin || costMode) settings.update({ routing: dropUndefined({ work: pin, costMode }) });
  if (Object.keys(rest).length > 0) kv.set(...defaultPolicyPlace, rest, clock.now());
  else kv.delete(...defaultPolicyPlace);
}

function setForAgent(services: Pick<Services, 'agents'>, agentId: string, policy: ModelPolicy, by: string): void {
  requireAgent(services, agentId);
  services.agents.update(agentId, { modelPolicy: policy }, by);
}

function setInChat(
  services: Pick<Services, 'agents' | 'chats'>,
  chatId: string,
  givenAgentId: string | undefined,
  policy: ModelPolicy,
): void {
  const { chats } = services;
  const chat = chats.get(chatId);
  if (!chat) throw new OstrelError('not_found', 'This chat does not exist.');
  const [only, second] = agentIdsOf(chats.members(chatId));
  const agentId =
    givenAgentId ?? (second ? undefined : only) ?? throwBadRequest('Choose which agent this model choice is for.');
  requireAgent(services, agentId);

  const { pin, effort } = policy;
  const given = { models: pin ? { [agentId]: pin } : {}, efforts: effort ? { [agentId]: effort } : {}, modelHints: {} };
  chats.update(chatId, { settings: withEntriesOf(agentId, chat.settings, given) }, humanId);
}

function requireAgent({ agents }: Pick<Services, 'agents'>, agentId: string): void {
  if (!agents.get(agentId)) throw new OstrelError('not_found', 'This agent does not exist.');
}
