import { interrupts, messageLevel } from '../../../common/chats/line-levels.ts';
import type { Message } from '../../../common/records/message.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { speakersOf } from '../../turns/input/speakers.ts';
import { areOf } from '../../turns/input/whose-lines.ts';
import type { WhoseWords } from '../../visibility/whose-words.ts';
import { markAddressed } from './addressed-marks.ts';
import { isMeantFor } from './meant-for.ts';

const maxLines = 200;

/**
 * An agent's work has arrived from another PC: its unread lines of the chat reach it as if they had been routed here. `words`: of
 * the wake that came, where others may follow for the lines of others.
 */
export function deliverHandedOver(services: Services, agentId: string, chatId: string, words?: WhoseWords): void {
  const mark = () => markUnread(services, agentId, chatId, words);
  const lines = guarded(services.log, 'handed-over line unread', mark, { agentId }) ?? [];
  if (lines.length === 0) return;
  const urgent = lines.find((line) => line.authorKind === 'human' && interrupts(line));
  const offer = () => services.turns.offer(agentId, chatId, urgent ? messageLevel(urgent) : 'normal');
  void guardedAsync(services.log, 'handed-over delivery failed', offer);
}

function markUnread(services: Services, agentId: string, chatId: string, words?: WhoseWords) {
  const members = services.chats.members(chatId);
  const agent = members.find(({ memberId }) => memberId === agentId);
  if (!agent) return [];
  const lines = services.chats
    .messages(chatId, { afterSeq: agent.readSeq, limit: maxLines })
    .filter(({ kind, authorId, silent }) => kind === 'text' && authorId !== agentId && !silent)
    .filter((line) => !words || areOf(words, speakersOf(services, agentId, [line]).colleagues));
  const isMeant = (line: Message) =>
    words ? isMeantFor(agentId, members, line) : members.length === 2 || line.mentions.includes(agentId);
  for (const line of lines.filter(isMeant)) markAddressed(services, line, [agentId]);
  return lines;
}
