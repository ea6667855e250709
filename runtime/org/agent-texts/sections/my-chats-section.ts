import type { ChatSummary } from '../../../../common/records/conversation.ts';
import { isStamp } from '../../../../common/stamps.ts';
import { compareText } from '../../../../common/text/compare-text.ts';
import { dotted, quoted, section } from '../../../../common/text/wording.ts';
import { dayAndTime } from '../../../../common/time/format-time.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import type { TurnReader } from '../../../turns/reader/turn-reader.ts';
import { knownMemberName } from '../../../visibility/member-names.ts';
import { memberChats } from '../../chats/stores/member-chats.ts';
import { lookUp } from '../look-up.ts';
import { isNewsFor, unreadTest } from '../unread.ts';
import { chatLabel } from './chat-label.ts';

const maxChats = 40;
const maxCounted = 50;
/** More than are counted: status lines and its own stand between them. */
const linesRead = 2 * maxCounted;

/**
 * Ordered by id, so that the list stays the same from turn to turn. When not all fit, chats with news go first, and those that
 * are over last. Over the years an agent comes to be in thousands of chats, so only those shown are read.
 */
export function myChatsSection(services: Services, reader: TurnReader, currentChatId?: string): string {
  const { agentId } = reader;
  const chats = (lookUp(services, () => memberChats(services.db, agentId)) ?? [])
    .map((chat) => ({ ...chat, key: sortKey(chat.id) }))
    .sort((a, b) => compareText(b.key, a.key));
  const news = new Map<string, string>();
  for (const { id, hasNews } of chats) {
    if (news.size === maxChats) break;
    const unread = hasNews && id !== currentChatId && lookUp(services, () => unreadPart(services, id, reader));
    if (unread) news.set(id, unread);
  }
  const quiet = chats.filter(({ id }) => !news.has(id)).sort((a, b) => Number(a.isOver) - Number(b.isOver));
  const others = quiet.slice(0, maxChats - news.size);
  const shown = new Set([...news.keys(), ...others.map(({ id }) => id)]);
  const ids = chats.flatMap(({ id }) => (shown.has(id) ? id : []));
  const found = lookUp(services, () => reader.chats(services.chats.summaries(ids))) ?? [];
  const lines = found.map((chat) =>
    dotted([
      chat.id,
      chatLabel(services, chat.task ? withoutHistory(chat) : chat, agentId),
      chat.archivedAt !== undefined && 'archived',
      news.get(chat.id),
    ]),
  );
  if (chats.length > maxChats) lines.push(`(+${chats.length - maxChats} more – chat.list)`);
  return section('## My chats', lines);
}

/** Whoever joins a task's thread reads all of it: in a list, that would stand behind most lines. */
function withoutHistory(chat: ChatSummary): ChatSummary {
  return { ...chat, settings: { ...chat.settings, history: undefined } };
}

/** "1.1.10" is a higher id than "1.1.9". */
function sortKey(id: string): string {
  return id.replace(/\d+/g, (digits) => (isStamp(id) ? digits.padStart(16, '0') : digits));
}

function unreadPart(services: Services, chatId: string, reader: TurnReader): string {
  const { agentId } = reader;
  const last = reader.lines(services.chats.messages(chatId, { limit: linesRead }));
  const news = last.filter((line) => isNewsFor(agentId, line)).filter(unreadTest(services, agentId, chatId));
  const newest = news.at(-1);
  if (!newest) return '';
  const name = knownMemberName(services, newest.authorId) ?? 'someone';
  const time = dayAndTime(newest.createdAt, personZone(services), services.clock.now());
  const count = news.length >= maxCounted ? `${maxCounted}+` : news.length;
  return `${count} new · newest ${name} ${time}: ${quoted(newest.body.trim() || '(no text)', 100)}`;
}
