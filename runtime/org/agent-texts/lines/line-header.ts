import { lineLevels, messageLevel } from '../../../../common/chats/line-levels.ts';
import { isWords, type Message } from '../../../../common/records/message.ts';
import { brief, oneLine } from '../../../../common/text/cut-text.ts';
import { titleInHeader } from '../../../../common/text/name-text.ts';
import { dotted, joined } from '../../../../common/text/wording.ts';
import { dayMonthTime } from '../../../../common/time/format-time.ts';
import { chatTitleOf } from '../../../visibility/chat-title-of.ts';
import { lookUp } from '../look-up.ts';
import { authorName } from './author-name.ts';
import { type LineContext, unnamedOwner } from './line-context.ts';

const maxTitleChars = 60;

/** Says which line a text quotes, as far as a header would: kept beside what shows a line's words without one. */
export function lineMark({ conversationId, seq }: Pick<Message, 'conversationId' | 'seq'>): string {
  return `[${conversationId} #${seq}]`;
}

/**
 * `[1.1.4 "Launch" · Dana (CEO) · 3 Feb 09:05 #12]`, with the day, as it stays in the agent's context for months. Nothing inside
 * can close the bracket early.
 */
export function lineHeader(context: LineContext, line: Message, withAuthor: boolean, extra = ''): string {
  const title = headerTitle(context, line.conversationId);
  const parts = dotted([
    title ? `${line.conversationId} "${title}"` : line.conversationId,
    withAuthor && headerAuthor(context, line),
    `${dayMonthTime(line.createdAt, context.zone, context.now)} #${line.seq}`,
    extra,
  ]);
  return `[${oneLine(parts.replace(/[[\]]/g, ' '))}]`;
}

function headerAuthor(context: LineContext, line: Message): string {
  const name = authorName(context, line);
  const byNamedOwner = line.authorKind === 'human' && name === oneLine(context.humanName) && name !== unnamedOwner;
  const level = isWords(line) && lineLevels[messageLevel(line)].atName;
  // At a member's PC they are the person, and somebody else leads.
  const place = lookUp(context.services, () => context.services.pcs.hasEmployer()) ? '(person)' : '(CEO)';
  return joined(' ', [name, byNamedOwner && place, level]);
}

/** A task's room goes by the task's id alone: its title stands in the prompt, and would stand in every line. */
function headerTitle({ services, agentId, chatTitles }: LineContext, chatId: string): string {
  const titleOf = () => (services.tasks.repo.get(chatId) ? '' : chatTitleOf(services, chatId, agentId));
  const read = () => lookUp(services, titleOf) ?? '';
  const title = chatTitles.get(chatId) ?? brief(titleInHeader(read()), maxTitleChars);
  chatTitles.set(chatId, title);
  return title;
}
