// The model the person picks in a chat holds for one line: the line takes the choice out of the chat's settings.
import { attempt } from '../../common/attempt.ts';
import { isPersonTextLine } from '../../common/chats/line-rules.ts';
import { agentIdsOf, leadIdOf } from '../../common/chats/members.ts';
import { dropUndefined } from '../../common/columns.ts';
import { type Effort, normalizeEffort } from '../../common/models/effort-levels.ts';
import type { ChatSettings, Member } from '../../common/records/conversation.ts';
import type { Message, ModelHint } from '../../common/records/message.ts';
import type { Services } from '../services.ts';

export interface ModelChoice {
  /** A model id, or "auto" to leave the choice to the router again. */
  model?: string;
  effort?: string;
  pin?: boolean;
}

interface PickedModel {
  pin?: string;
  effort?: Effort;
  temperature?: number;
}

const choiceKeys = ['models', 'modelHints', 'efforts', 'temperatures', 'suggestedAt'] as const;

/** The mentioned agents, else the lead, else the first agent. */
export function addressedAgents(line: Pick<Message, 'mentions'>, members: readonly Member[]): string[] {
  const agentIds = agentIdsOf(members);
  const mentioned = line.mentions.filter((id) => agentIds.includes(id));
  const fallback = leadIdOf(members) ?? agentIds[0];
  return mentioned.length > 0 || fallback === undefined ? mentioned : [fallback];
}

/** Changes the settings in place, and says whether the choice held anything. */
export function applyChatModelChoice(settings: ChatSettings, agentIds: string[], choice: ModelChoice): boolean {
  const { model, effort, pin } = choice;
  const set = (key: 'models' | 'modelHints' | 'efforts', agentId: string, value: string | undefined) => {
    if (value === undefined || value === 'auto') delete settings[key]?.[agentId];
    else settings[key] = { ...settings[key], [agentId]: value };
  };
  for (const agentId of agentIds) {
    if (model !== undefined) {
      set('models', agentId, pin ? model : undefined);
      set('modelHints', agentId, pin ? undefined : model);
    }
    if (effort !== undefined) set('efforts', agentId, effort);
  }
  return agentIds.length > 0 && (model !== undefined || effort !== undefined);
}

export function chatModelHintFor(settings: ChatSettings, agentId: string): ModelHint | undefined {
  const chosen = (value: string | undefined) => (value === 'auto' ? undefined : value);
  const pinned = chosen(settings.models?.[agentId]);
  const temperature = settings.temperatures?.[agentId];
  const hint = dropUndefined<ModelHint>({
    modelId: pinned ?? chosen(settings.modelHints?.[agentId]),
    effort: chosen(settings.efforts?.[agentId]),
    temperature: Number.isFinite(temperature) ? temperature : undefined,
    pinned: pinned === undefined ? undefined : true,
  });
  return Object.keys(hint).length > 0 ? hint : undefined;
}

/** What the person picked with a line, for an agent that the line addresses. */
export function messageModelHint({ chats }: Services, line: Message, agentId: string): PickedModel | undefined {
  const hint = isPersonTextLine(line) ? line.meta.modelHint : undefined;
  if (!hint || !addressedAgents(line, chats.members(line.conversationId)).includes(agentId)) return undefined;
  const { modelId, effort, temperature } = hint;
  return dropUndefined({
    pin: modelId && modelId !== 'auto' ? modelId : undefined,
    effort: effort === 'auto' ? undefined : normalizeEffort(effort),
    temperature: temperature !== undefined && temperature >= 0 && temperature <= 2 ? temperature : undefined,
  });
}

/** The newest text or answer of a person among a chat's last 200 lines. */
function latestPersonLine({ chats }: Services, chatId: string): Message | undefined {
  let beforeSeq: number | undefined;
  for (let pages = 0; pages < 4; pages++) {
    const lines = chats.messages(chatId, { beforeSeq, limit: 50 });
    const found = lines.findLast(({ kind, authorKind }) => authorKind === 'human' && ['text', 'answer'].includes(kind));
    if (found || lines.length < 50) return found;
    beforeSeq = lines[0]?.seq;
  }
  return undefined;
}

/** What the person picked with their latest line. */
export function chatModelHint(services: Services, chatId: string, agentId: string): PickedModel {
  const line = attempt(() => latestPersonLine(services, chatId));
  return (line && attempt(() => messageModelHint(services, line, agentId))) ?? {};
}

/** Changes the settings in place, and says whether anything went. */
export function dropChatModelChoices(settings: ChatSettings, agentIds: string[]): boolean {
  let dropped = false;
  for (const choices of choiceKeys.map((key) => settings[key])) {
    for (const agentId of agentIds) {
      if (choices?.[agentId] === undefined) continue;
      delete choices[agentId];
      dropped = true;
    }
  }
  return dropped;
}

export function pruneChatSettings(settings: ChatSettings): ChatSettings {
  for (const key of choiceKeys) if (Object.keys(settings[key] ?? {}).length === 0) delete settings[key];
  return dropUndefined(settings);
}
