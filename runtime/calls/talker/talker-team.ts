import type { Services } from '../../services.ts';
import type { CallTeam } from '../words/talker/talker-prompt.ts';
import { speakerTag } from '../words/talker/voice-answer.ts';
import { callAgentsOf, directAgentOf } from '../words/voice-agent.ts';

export interface TalkerSpeaker {
  agentId: string;
  /** Missing when it speaks for one agent alone. */
  team?: CallTeam;
}

/** For whom the free voice speaks in a chat; nothing when no agent can. */
export function talkerSpeaker(services: Services, chatId: string, callId?: string): TalkerSpeaker | undefined {
  const all = callAgentsOf(services, chatId);
  const isPaused = ({ status }: (typeof all)[number]) => status === 'paused';
  const agents = [...all.filter((agent) => !isPaused(agent)), ...all.filter(isPaused)];
  const able = all.some((agent) => !isPaused(agent)) ? agents.filter((agent) => !isPaused(agent)) : agents;
  const record = callId ? services.calls.log.record(chatId, callId) : undefined;
  const wished = [record?.ring?.by, directAgentOf(services, chatId, all), services.chats.lead(chatId)];
  const agentId = wished.find((id) => able.some((agent) => agent.id === id)) ?? agents[0]?.id;
  if (agentId === undefined) return undefined;
  if (!callId || agents.length < 2) return { agentId };

  const isIn = (id: string) => id === agentId || record?.agents?.includes(id) === true;
  const named = agents.map(({ id, name }) => ({ id, name }));
  const own = named.filter(({ id }) => id === agentId);
  const inCall = [...own, ...named.filter(({ id }) => id !== agentId && isIn(id))];
  const listening = named.filter(({ id }) => !isIn(id));
  const { by, why } = record?.ring ?? {};
  return { agentId, team: { callId, inCall, listening, why, ringBy: by && services.org.get(by)?.name } };
}

/** Who says an answer; `undefined` while its opening is not there yet, and "" when nobody speaks. */
export function answerSpeaker({ agentId, team }: TalkerSpeaker, answer: string): string | undefined {
  if (!team) return agentId;
  const text = answer.replace(/\s+/g, ' ').trimStart();
  const tag = speakerTag.exec(text);
  if (!tag) return text === '' || (text.startsWith('<') && !text.includes('>')) ? undefined : '';
  const name = tag[1]?.trim().toLowerCase() ?? '';
  const known = [...team.inCall, ...team.listening].find(
    (agent) => agent.id === name || agent.name.toLowerCase() === name,
  );
  return name && (known ?? team.inCall[0])?.id;
}
