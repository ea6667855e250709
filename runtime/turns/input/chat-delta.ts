import type { Attachment, Message } from '../../../common/records/message.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import type { ImageFile } from '../../org/agent-texts/lines/attachment-lines.ts';
import { type LineContext, lineContext } from '../../org/agent-texts/lines/line-context.ts';
import { messageLines } from '../../org/agent-texts/lines/message-lines.ts';
import { isNewsFor, readSeqOf } from '../../org/agent-texts/unread.ts';
import type { Services } from '../../services.ts';
import { answeredBy } from './answered-line.ts';
import { type Speakers, speakersOf } from './speakers.ts';

const maxLines = 200;

interface ChatDelta {
  /** As the agent reads them; empty when nobody else wrote. */
  text: string;
  /** How many lines of others it holds. */
  count: number;
  /** The line up to which an agent has read once it has read this. */
  lastSeq: number;
  images: ImageFile[];
  /** The text of an attachment is still being made. */
  pending: boolean;
  /** Whose words these are. */
  speakers: Speakers;
  /** The lines of turns for others that are answered in them. */
  answered: string[];
}

interface DeltaOptions extends Pick<LineContext, 'knows'> {
  showsImages?: boolean;
  /** The lines up to this one only help to understand the others. */
  readSeq?: number;
}

/** The lines of a chat after `afterSeq`; of very many, the newest. */
export function chatDelta(
  services: Services,
  agentId: string,
  chatId: string,
  afterSeq: number,
  { showsImages = false, readSeq = afterSeq, knows }: DeltaOptions = {},
): ChatDelta {
  const lines = linesAfter(services, agentId, chatId, afterSeq);
  const lastSeq = lines.at(-1)?.seq ?? afterSeq;
  const unread = lines.filter(({ seq }) => seq > readSeq);
  const count = unread.filter(({ authorId }) => authorId !== agentId).length;
  const speakers = speakersOf(services, agentId, unread);
  const answered = unread.flatMap((line) => (line.authorId === agentId ? [] : answeredBy(services, line)));
  if (count === 0) return { text: '', count, lastSeq, images: [], pending: false, speakers, answered };
  const left = lastSeq - afterSeq > maxLines ? (lines[0]?.seq ?? 0) - afterSeq - 1 : 0;
  const gap = left > 0 ? [`(${countOf(left, 'earlier line')} of ${chatId} left out here; chat.read shows them.)`] : [];
  const context = { ...lineContext(services, agentId), knows };
  const options = { suggestions: true, texts: services.attachmentTexts, images: showsImages };
  // The notice of a failed turn goes once the work is done, and the agent's session would have to go with it.
  const said = lines.filter(({ state, body }) => state !== 'failed' || body);
  const { lines: rendered, images, pendingSeq } = messageLines(context, said, options);
  const isAlong = said.some(({ seq, authorId }) => seq <= readSeq && authorId !== agentId);
  const along = isAlong ? [readAlongText(chatId, readSeq)] : [];
  return {
    text: [...along, ...gap, ...rendered].join('\n'),
    count,
    lastSeq,
    images,
    pending: pendingSeq !== undefined,
    speakers,
    answered,
  };
}

/** Else a turn for one person would do once more what the agent did, or was stopped in, in a turn for another. */
function readAlongText(chatId: string, readSeq: number): string {
  return `(I have read ${chatId} up to #${readSeq} before, in another context of mine, and acted on it there. It helps me to understand what follows, and orders nothing any more.)`;
}

export function attachmentsAfter(services: Services, agentId: string, chatId: string, afterSeq: number): Attachment[] {
  return linesAfter(services, agentId, chatId, afterSeq).flatMap(({ attachments }) => attachments);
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
