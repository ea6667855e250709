import type { ChatSummary } from '../../../../common/records/conversation.ts';
import { isStamp } from '../../../../common/stamps.ts';
import { compareText } from '../../../../common/text/compare-text.ts';
import { dayAndTime } from '../../../../common/time/format-time.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { knownMemberName } from '../../names.ts';
import { lookUp } from '../look-up.ts';
import { isNewsFor } from '../unread.ts';
import { dotted, quoted, section } from '../wording.ts';
import { chatLabel } from './chat-label.ts';

const maxChats = 40;
const maxCounted = 50;
/** More than are counted: status lines and its own stand between them. */
const linesRead = 2 * maxCounted;

/** Ordered by id, so that the list stays the same from turn to turn. When not all fit, chats with news go first. */
export function myChatsSection(services: Services, agentId: string, currentChatId?: string): string {
  const chats = (
    lookUp(services, () => services.chats.list({ forMember: agentId, includeHidden: true, threads: true })) ?? []
  )
    .sort((a, b) => compareText(sortKey(b.id), sortKey(a.id)))
    .map((chat) => ({
      chat,
      unread: chat.id !== currentChatId && lookUp(services, () => unreadPart(services, chat, agentId)),
    }));
  const newsFirst = [...chats.filter(({ unread }) => unread), ...chats.filter(({ unread }) => !unread)];
  const shown = new Set(newsFirst.slice(0, maxChats));
  const lines = chats
    .filter((entry) => shown.has(entry))
    .map(({ chat, unread }) =>
      dotted([chat.id, chatLabel(services, chat, agentId), chat.archivedAt !== undefined && 'archived', unread]),
    );
  if (chats.length > maxChats) lines.push(`(+${chats.length - maxChats} more – chat.list)`);
  return section('## My chats', lines);
}

/** "1.1.10" is a higher id than "1.1.9". */
function sortKey(id: string): string {
  return id.replace(/\d+/g, (digits) => (isStamp(id) ? digits.padStart(16, '0') : digits));
}

function unreadPart(services: Services, chat: ChatSummary, agentId: string): string {
  const readSeq = chat.members.find(({ memberId }) => memberId === agentId)?.readSeq ?? 0;
  if (readSeq >= chat.lastSeq) return '';
  const last = services.chats.messages(chat.id, { limit: linesRead });
  const news = last.filter((line) => line.seq > readSeq && isNewsFor(agentId, line));
  const newest = news.at(-1);
  if (!newest) return '';
  const name = knownMemberName(services, newest.authorId) ?? 'someone';
  const time = dayAndTime(newest.createdAt, personZone(services), services.clock.now());
  const count = news.length >= maxCounted ? `${maxCounted}+` : news.length;
  return `${count} new · newest ${name} ${time}: ${quoted(newest.body.trim() || '(no text)', 100)}`;
}
