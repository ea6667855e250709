import type { Message } from '../../../common/records/message.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { lineContext } from '../../org/agent-texts/lines/line-context.ts';
import { messageLines } from '../../org/agent-texts/lines/message-lines.ts';
import { isNewsFor, readSeqOf } from '../../org/agent-texts/unread.ts';
import type { Services } from '../../services.ts';

const maxLines = 200;

interface ChatDelta {
  /** As the agent reads them; empty when nobody else wrote. */
  text: string;
  /** How many lines of others it holds. */
  count: number;
  /** The line up to which an agent has read once it has read this. */
  lastSeq: number;
}

/** The lines of a chat after `afterSeq`; of very many, the newest. */
export function chatDelta(services: Services, agentId: string, chatId: string, afterSeq: number): ChatDelta {
  const lines = linesAfter(services, agentId, chatId, afterSeq);
  const lastSeq = lines.at(-1)?.seq ?? afterSeq;
  const count = lines.filter(({ authorId }) => authorId !== agentId).length;
  if (count === 0) return { text: '', count, lastSeq };
  const left = lastSeq - afterSeq > maxLines ? (lines[0]?.seq ?? 0) - afterSeq - 1 : 0;
  const gap = left > 0 ? [`(${countOf(left, 'earlier line')} of ${chatId} left out here; chat.read shows them.)`] : [];
  const rendered = messageLines(lineContext(services, agentId), lines, { suggestions: true }).lines;
  return { text: [...gap, ...rendered].join('\n'), count, lastSeq };
}

export function hasUnread(services: Services, agentId: string, chatId: string): boolean {
  const lines = linesAfter(services, agentId, chatId, readSeqOf(services, agentId, chatId));
  return lines.some((line) => isNewsFor(agentId, line));
}

/** A line that is still being written is left for later: when others follow it, it is posted anew behind them. */
function linesAfter(services: Services, agentId: string, chatId: string, afterSeq: number): Message[] {
  if (!services.chats.isMember(chatId, agentId)) return [];
  const first = services.chats.messages(chatId, { afterSeq, limit: maxLines + 1 });
  const lines = first.length > maxLines ? services.chats.messages(chatId, { limit: maxLines }) : first;
  return lines.filter(({ state }) => state !== 'streaming');
}
