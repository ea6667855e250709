import { meantBy } from '../../../common/named.ts';
import { isAgentPaused } from '../../../common/org/is-agent-paused.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { hearsCall } from '../../../common/records/call.ts';
import type { WordsBound } from '../../models/helper-calls/bound-words.ts';
import type { Services } from '../../services.ts';
import { colleaguesOf } from '../../turns/answer/answer-rule.ts';
import type { LiveCall } from '../hub/live-call.ts';
import { boundCall } from '../words/nearby-words.ts';
import type { CallTeam } from '../words/talker/talker-prompt.ts';
import { speakerTag, stopTag } from '../words/talker/voice-answer.ts';
import { namesForVoice } from '../words/voice-agent.ts';

export interface TalkerSpeaker {
  agentId: string;
  /** Missing when it speaks for one agent alone. */
  team?: CallTeam;
  /** Where its words may go. */
  bound: WordsBound;
  /** The colleagues who hear it. */
  hearers: string[];
}

/** For whom the free voice speaks in a call; nothing when no agent can. */
export function talkerSpeaker(services: Services, { id: callId, state }: LiveCall): TalkerSpeaker | undefined {
  const { agents, lead, conversationId } = state;
  const present = agents.filter(({ role }) => hearsCall(role));
  const isIn = ({ agentId }: { agentId: string }) => agents.some((one) => one.agentId === agentId && one.role === 'in');
  const isAwake = (agent: Agent | undefined) => !agent || !isAgentPaused(agent);
  const awake = present.filter(({ agentId }) => isAwake(services.agents.get(agentId)));
  const able = awake.length > 0 ? awake : present;
  const first = able.find((agent) => agent.agentId === lead && isIn(agent)) ?? able.find(isIn) ?? able[0];
  if (!first) return undefined;
  const { agentId } = first;
  const hearers = colleaguesOf(services, conversationId);
  if (present.length < 2) return { agentId, bound: boundCall(services, conversationId, [agentId]), hearers };

  const names = namesForVoice(agents);
  const named = (some: typeof present) => some.map(({ agentId: id, name }) => ({ id, name: names.get(id) ?? name }));
  const others = present.filter((agent) => agent !== first);
  const { by, why } = services.calls.log.record(conversationId, callId)?.ring ?? {};
  const ringBy = by && services.agents.get(by)?.name;
  const inCall = named([first, ...others.filter(isIn)]);
  const listening = named(others.filter((agent) => !isIn(agent)));
  const bound = boundCall(
    services,
    conversationId,
    inCall.map(({ id }) => id),
  );
  return { agentId, team: { inCall, listening, why, ringBy }, bound, hearers };
}

/** Asked for one word, a model leaves the tag out. */
const onlyStopped = /^(?:stopped|gestoppt)[.!]?$/i;

/** Who says this part of an answer; `undefined` while its opening is not there yet, and "" when nobody speaks. */
export function answerSpeaker(
  { agentId, team }: Pick<TalkerSpeaker, 'agentId' | 'team'>,
  part: string,
): string | undefined {
  if (!team) return agentId;
  const text = part.replace(/\s+/g, ' ').trimStart();
  const tag = speakerTag.exec(text);
  if (!tag && (onlyStopped.test(text.trim()) || stopTag.test(text))) return agentId;
  if (!tag) return text === '' || (text.startsWith('<') && !text.includes('>')) ? undefined : '';
  const name = tag[1]?.trim() ?? '';
  const meant = meantBy(name, [...team.inCall, ...team.listening], (agent) => agent.name);
  // A model that leaves out the id of a namesake means whoever is in the call before the one who listens.
  const known = meant.is === 'several' ? meant.things[0] : meant.is === 'one' ? meant.thing : team.inCall[0];
  return name && known?.id;
}
