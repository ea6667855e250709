import { fullDateTime } from '../../../../common/time/format-time.ts';
import { chatLabel } from '../../../org/agent-texts/sections/chat-label.ts';
import { asLines } from '../../../org/agent-texts/wording.ts';
import type { Services } from '../../../services.ts';
import type { PromptRequest } from '../prompt.ts';

/** The time, and the place that the turn's closing text goes to. */
export function nowSection(services: Services, { agent, conversationId, thread }: PromptRequest, zone: string): string {
  const chat = conversationId && !thread.startsWith('split:') ? services.chats.summaryIfAny(conversationId) : undefined;
  return asLines([
    '## Now',
    `It is ${fullDateTime(services.clock.now(), zone)} (${zone}). My id is ${agent.id}.`,
    chat && `This turn's chat: ${chat.id} · ${chatLabel(services, chat, agent.id)}`,
  ]);
}
