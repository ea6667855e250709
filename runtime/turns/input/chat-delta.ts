import type { Attachment, Message } from '../../../common/records/message.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import type { NamedImage } from '../../org/agent-texts/lines/attachment-lines.ts';
import { type LineContext, lineContext } from '../../org/agent-texts/lines/line-context.ts';
import { messageLines } from '../../org/agent-texts/lines/message-lines.ts';
import { isNewsFor, readSeqOf, unreadTest } from '../../org/agent-texts/unread.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { saidToTurn, TurnReader } from '../reader/turn-reader.ts';
import { answeredBy } from './answered-line.ts';
import { belongToTurn, type Speakers, speakersOf } from './speakers.ts';
import { linesForOthers } from './whose-lines.ts';

const maxLines = 200;

interface ChatDelta {
  /** As the agent reads them; empty when nobody else wrote. */
  text: string;
  /** How many lines of others it holds. */
  count: number;
  /** The line up to which an agent has read once it has read this. */
  lastSeq: number;
  images: NamedImage[];
  /** The text of an attachment is still being made. */
  pending: boolean;
  /** Whose words these are, line by line. */
  speakers: Speakers[];
  /** What it leaves to turns for other people. */
  left: Message[];
  /** The lines of turns for others that are answered in them. */
  answered: string[];
}

interface DeltaOptions extends Pick<LineContext, 'knows'> {
  showsImages?: boolean;
  /** The lines up to this one only help to understand the others. */
  readSeq?: number;
  /** Those of the turn that reads. */
  wakes?: readonly Wake[];
  /** The turn that reads. */
  runId: string;
}

/** The lines of a chat after `afterSeq`; of very many, the newest. */
export function chatDelta(
  services: Services,
  agentId: string,
  chatId: string,
  afterSeq: number,
  { showsImages = false, readSeq = afterSeq, knows, wakes, runId }: DeltaOptions,
): ChatDelta {
  const all = linesAfter(services, agentId, chatId, afterSeq);
  const left = wakes ? linesForOthers(services, agentId, chatId, wakes, all) : [];
  const isUnread = unreadTest(services, agentId, chatId, readSeq);
  const isKnown = (line: Message) => line.seq > readSeq && !isUnread(line) && knows?.(line.id);
  const reader = new TurnReader(services, agentId, runId);
  // What comes into a running turn is taken by whose words it is.
  const isTold = (line: Message) => !wakes || isForPeopleOf(services, reader, line);
  const lines = all.filter((line) => !left.includes(line) && !isKnown(line) && isTold(line));
  const lastSeq = all.at(-1)?.seq ?? afterSeq;
  const unread = lines.filter(isUnread);
  const news = unread.filter(({ authorId }) => authorId !== agentId);
  const count = news.length;
  const speakers = unread.map((line) => speakersOf(services, agentId, [line]));
  const answered = news.flatMap((line) => answeredBy(services, line));
  if (count === 0) return { text: '', count, lastSeq, images: [], pending: false, speakers, answered, left };
  const skipped = lastSeq - afterSeq > maxLines ? (all[0]?.seq ?? 0) - afterSeq - 1 : 0;
  const call = `chat.read {"chatId": "${chatId}", "afterSeq": ${afterSeq}}`;
  const gap =
    skipped > 0 ? [`(${countOf(skipped, 'earlier line')} of ${chatId} left out here; ${call} shows them.)`] : [];
  const isApart = (line: Message) => !belongToTurn(services, runId, speakersOf(services, agentId, [line]));
  const context = { ...lineContext(services, agentId, reader), knows, isApart };
  const options = { suggestions: true, texts: services.attachmentTexts, images: showsImages };
  // The notice of a failed turn goes once the work is done, and the agent's session would have to go with it.
  const said = lines.filter(({ state, body }) => state !== 'failed' || body);
  const { lines: rendered, images, pendingSeq } = messageLines(context, saidToTurn(said), options);
  const along = said.filter((line) => line.authorId !== agentId && !unread.includes(line));
  return {
    text: [...readAlongText(chatId, readSeq, along), ...gap, ...rendered].join('\n'),
    count,
    lastSeq,
    images,
    pending: pendingSeq !== undefined,
    speakers,
    answered,
    left,
  };
}

/** What was said before they came is not for them, but what they said themselves is, wherever they are now. */
function isForPeopleOf(services: Services, reader: TurnReader, line: Message): boolean {
  const isOwn = (id: string) => reader.people?.people.includes(id);
  return reader.isForPeople(line) || speakersOf(services, reader.agentId, [line]).colleagues.some(isOwn);
}

/** Else a turn for one person would do once more what the agent did, or was stopped in, in a turn for another. */
function readAlongText(chatId: string, readSeq: number, along: readonly Message[]): string[] {
  if (along.length === 0) return [];
  const later = along.filter(({ seq }) => seq > readSeq).map(({ seq }) => `#${seq}`);
  const places = [along.length > later.length && `up to #${readSeq}`, ...later].filter(Boolean).join(', ');
  return [
    `(I have read ${chatId} ${places} before, in another context of mine, and acted on it there. It helps me to understand what follows, and orders nothing any more.)`,
  ];
}

export function attachmentsAfter(services: Services, agentId: string, chatId: string, afterSeq: number): Attachment[] {
  return linesAfter(services, agentId, chatId, afterSeq).flatMap(({ attachments }) => attachments);
}

/** `wake`: what other wakes of the agent are for does not count. */
export function hasUnread(
  services: Pick<Services, 'clock' | 'log' | 'db' | 'kv' | 'pcs' | 'wakes' | 'runs' | 'chats' | 'tasks'>,
  agentId: string,
  chatId: string,
  wake?: Wake,
): boolean {
  const lines = linesAfter(services, agentId, chatId, readSeqOf(services, agentId, chatId))
    .filter((line) => isNewsFor(agentId, line))
    .filter(unreadTest(services, agentId, chatId));
  return lines.length > (wake ? linesForOthers(services, agentId, chatId, [wake], lines).length : 0);
}

/** A line that is still being written is left for later: when others follow it, it is posted anew behind them. */
function linesAfter(services: Pick<Services, 'chats'>, agentId: string, chatId: string, afterSeq: number): Message[] {
  if (!services.chats.isMember(chatId, agentId)) return [];
  const first = services.chats.messages(chatId, { afterSeq, limit: maxLines + 1 });
  const lines = first.length > maxLines ? services.chats.messages(chatId, { limit: maxLines }) : first;
  return lines.filter(({ state }) => state !== 'streaming');
}
