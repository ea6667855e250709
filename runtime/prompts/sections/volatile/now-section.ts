import { asLines } from '../../../../common/text/wording.ts';
import { fullDateTime } from '../../../../common/time/format-time.ts';
import { chatLabel } from '../../../org/agent-texts/sections/chat-label.ts';
import type { Services } from '../../../services.ts';
import { gapLine } from '../../../storage/gap-in-records.ts';
import type { PromptRequest } from '../prompt.ts';

/** The time, what the turn is about, who hears its closing text, and where others' turns make files. */
export function nowSection(services: Services, request: PromptRequest, zone: string): string {
  const { agent, conversationId, thread, hearers, newFiles } = request;
  const chat = conversationId && !thread.startsWith('split:') ? services.chats.summaryIfAny(conversationId) : undefined;
  return asLines([
    '## Now',
    `It is ${fullDateTime(services.clock.now(), zone)} (${zone}). My id is ${agent.id}.`,
    chat && `This turn's chat: ${chat.id} · ${chatLabel(services, chat, agent.id)}`,
    hearers,
    newFiles && `New files go into ${newFiles}, where nobody has to allow them.`,
    gapLine(services, zone),
  ]);
}
