import type { Message } from '../../../common/records/message.ts';
import { guarded } from '../../../machine/log/log.ts';
import { callWakeKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';
import { wordsOfLines } from '../../turns/input/words-of.ts';
import { lastingWords } from '../../visibility/whose-words.ts';
import { passOnNote } from '../words/talker/talker-notes.ts';
import type { VoiceAnswer } from '../words/talker/voice-answer.ts';

interface PassedOn {
  agentId: string;
  answer: VoiceAnswer;
  /** What the person had said, and what the voice told them. */
  lines: readonly Message[];
  told: string;
}

/** Hands what the voice cannot do itself to the agent's own work. */
export function passOn(
  services: Services,
  { chatId, callId }: { chatId: string; callId: string },
  { agentId, answer, lines, told }: PassedOn,
): void {
  const { wakes, calls } = services;
  const mode = answer.now === undefined ? 'next' : 'now';
  const text = answer.now ?? answer.next ?? '';
  // Its answer is to all of them. Others may have spoken since.
  const whose = lastingWords(wordsOfLines(services, lines));
  const asked = lines.map(({ id }) => id);
  if (calls.live.toAgents.voiceRead(callId, agentId, { text, mode, whose, asked })) return;
  const note = passOnNote(services, mode, chatId, { lines, told, text });
  const coalesceKey = callWakeKey(callId, asked);
  wakes.wake({ agentId, reason: 'message', conversationId: chatId, note, coalesceKey, wokenBy: whose });
}

/** The agent's own work answers the line. */
export function letWorkAnswer(services: Services, line: Message, agentId?: string): void {
  const mentions = agentId && !line.mentions.includes(agentId) ? [...line.mentions, agentId] : line.mentions;
  const deliver = () => services.delivery.onMessage({ ...line, silent: false, mentions });
  guarded(services.log, 'call voice line not delivered', deliver, { messageId: line.id });
}
