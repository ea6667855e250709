import type { Conversation, Member } from '../records/conversation.ts';
import { cutText, oneLine } from '../text/cut-text.ts';
import { withoutEnd } from '../text/without-end.ts';
import { hasMember } from './members.ts';
import { previewText } from './preview-text.ts';

const nameJoiners = [' & ', ', ', ' and ', ' + ', ' · ', ' / ', ' '];
const maxTitleWords = 8;
const maxTitleLength = 60;

/**
 * The chat's title as one viewer sees it. Between two, the other one's name stands behind the topic: many chats with one
 * agent would look alike in a narrow list. A task's room goes by the task.
 */
export function chatTitleFor(
  chat: Pick<Conversation, 'title' | 'settings'>,
  members: readonly Member[],
  viewerId: string,
  nameOf: (memberId: string) => string | undefined,
  taskTitle?: string,
): string {
  if (taskTitle) return taskTitle;
  const namesOf = (some: readonly Member[]) => some.flatMap(({ memberId }) => nameOf(memberId) || []);
  const others = members.filter(({ memberId }) => memberId !== viewerId);
  const two = members.length === 2;
  const untitled = chat.settings.direct || (two && titleNamesMembers(chat.title, namesOf(members)));
  const title = untitled ? '' : chat.title.trim();
  if (two && hasMember(members, viewerId)) return [title, ...namesOf(others)].filter(Boolean).join(' · ') || chat.title;
  return title || namesOf(others).join(two ? ' & ' : ', ') || chat.title;
}

/** The title is nothing but one of the two names, or both joined. */
export function titleNamesMembers(title: string, names: readonly string[]): boolean {
  const plain = (text: string) => oneLine(text).toLowerCase();
  const own = names.map(plain);
  const joined = nameJoiners.flatMap((joiner) => [own.join(joiner), own.toReversed().join(joiner)]);
  return [...own, ...joined].includes(plain(title));
}

/** The first words of a line's first sentence; empty when the line has no usable words. */
export function titleFromLine(body: string): string {
  const text = previewText(body.replace(/\b[a-z]{2,10}:\/\/\S+/gi, ' '), [], 400);
  const [sentence = ''] = text.replace(/^(@\S+\s*)+/, '').split(/(?<=\S{4}[.!?])\s/);
  const words = oneLine(sentence).split(' ').slice(0, maxTitleWords).join(' ');
  return /[\p{L}\p{N}]/u.test(words) ? cutText(withoutEnd(words, /[\s.,;:!–-]/), maxTitleLength) : '';
}
