// The model that the person picks in a chat goes with each of their lines, and answers it.
import { attempt } from '../../common/attempt.ts';
import { addressedAgents, hintFor } from '../../common/chats/members.ts';
import { dropUndefined } from '../../common/columns.ts';
import { type Effort, normalizeEffort } from '../../common/models/effort-levels.ts';
import type { ChatSettings } from '../../common/records/conversation.ts';
import type { Message, ModelHint } from '../../common/records/message.ts';
import type { Services } from '../services.ts';

export interface ModelChoice {
  /** A model id, or "auto" to leave the choice to the router again. */
  model?: string;
  effort?: string;
  pin?: boolean;
}

export interface PickedModel {
  pin?: string;
  /** The person lets any model answer. */
  free?: true;
  effort?: Effort;
  temperature?: number;
}

const choiceKeys = ['models', 'modelHints', 'efforts', 'temperatures', 'suggestedAt'] as const;

/** What is picked in the chat for that agent, under the choice that came with the line. */
export function chatModelHintFor(
  { models, modelHints, efforts, temperatures }: ChatSettings,
  agentId: string,
  choice: ModelChoice = {},
): ModelHint | undefined {
  const chosen = (value: string | undefined) => (value === 'auto' ? undefined : value);
  const pinned = choice.model === undefined ? chosen(models?.[agentId]) : undefined;
  const temperature = temperatures?.[agentId];
  const hint = dropUndefined<ModelHint>({
    modelId: pinned ?? chosen(choice.model ?? modelHints?.[agentId]),
    effort: chosen(choice.effort ?? efforts?.[agentId]),
    temperature: Number.isFinite(temperature) ? temperature : undefined,
    pinned: pinned !== undefined || (choice.pin && chosen(choice.model)) ? true : undefined,
  });
  return Object.keys(hint).length > 0 ? hint : undefined;
}

/** An answer goes to the model that was picked for the words in which an agent asked, else to the agent's in the chat. */
export function answerModelHint({ chats, runs }: Services, asking: Message): ModelHint | undefined {
  const { route, model } = (asking.runId && runs.get(asking.runId)) || {};
  if (route?.bound === 'model') return { modelId: model };
  return chatModelHintFor(chats.get(asking.conversationId)?.settings ?? {}, asking.authorId);
}

/** What the person picked with a line or an answer, for an agent that it addresses. */
export function messageModelHint(
  { chats }: Pick<Services, 'chats'>,
  line: Message,
  agentId: string,
): PickedModel | undefined {
  const hint = line.authorKind === 'human' ? hintFor(line.meta.modelHint, agentId) : undefined;
  if (!hint) return undefined;
  const asking = line.kind === 'answer' && line.replyTo ? chats.message(line.replyTo)?.authorId : undefined;
  const addressed = asking ? [asking] : addressedAgents(line, chats.members(line.conversationId));
  if (!addressed.includes(agentId)) return undefined;
  const { modelId, effort, temperature, free } = hint;
  return dropUndefined({
    pin: modelId && modelId !== 'auto' && !free ? modelId : undefined,
    free,
    effort: effort === 'auto' ? undefined : normalizeEffort(effort),
    temperature: temperature !== undefined && temperature >= 0 && temperature <= 2 ? temperature : undefined,
  });
}

/** The newest text or answer of a person among a chat's last 200 lines. */
export function latestPersonLine({ chats }: Services, chatId: string): Message | undefined {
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

export function pruneChatSettings(settings: ChatSettings): ChatSettings {
  for (const key of choiceKeys) if (Object.keys(settings[key] ?? {}).length === 0) delete settings[key];
  return dropUndefined(settings);
}
