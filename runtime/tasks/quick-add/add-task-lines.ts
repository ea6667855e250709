import { readWaited } from '../../../common/chats/written-at.ts';
import { errorData } from '../../../common/error-data.ts';
import { errorText, throwNotFound } from '../../../common/errors.ts';
import { humanId, isPersonId } from '../../../common/ids.ts';
import type { LineFrom } from '../../../common/methods/line-from-field.ts';
import { chatOrigin, type Origin, origins } from '../../../common/origin.ts';
import type { ReadTimes } from '../../../common/records/conversation.ts';
import type { Attachment, Message } from '../../../common/records/message.ts';
import type { TaskView } from '../../../common/records/task.ts';
import { itemsByLine, type LineItem, type TimeChoice } from '../../../common/tasks/line-items.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { attachedForOthers } from '../../media/vision/photos-for-others.ts';
import { onlyPartner } from '../../org/chats/direct/only-partner.ts';
import type { Services } from '../../services.ts';
import { colleagueChatAccess, readsTime } from '../../visibility/chat-access.ts';
import { chatTitleOf } from '../../visibility/chat-title-of.ts';
import { zoneOfWords } from '../zone-of-words.ts';
import { hasHelp, quickTask } from './quick-task.ts';

export interface LineRequest extends TimeChoice {
  text: string;
  clientId: string;
  attachments: Attachment[];
  quest?: string;
  from?: LineFrom;
  pasted?: boolean;
  waitedMs?: number;
}

/**
 * Makes one task of each typed line. Lines fail one by one, and come back as they were typed, with the first reason; only when
 * all do, that is thrown.
 */
export async function addTaskLines(
  services: Services,
  request: LineRequest,
  authorId: string,
): Promise<{ tasks: TaskView[]; failed: string[]; why?: string }> {
  const { text, quest, pasted } = request;
  const typed = text.trim();
  const { origin, quote, partner, about } = lineOrigin(services, request.from, authorId, typed !== '');
  const to = request.to === 'me' ? authorId : partner;
  const typedAt = services.clock.now() - (readWaited(request.waitedMs) ?? 0);
  const lines =
    quote && !typed
      ? [{ line: quote.body, items: [{ title: quote.body }] }]
      : itemsByLine(text, typedAt, zoneOfWords(services, authorId, text, typedAt), {
          ...request,
          to: to === undefined && hasHelp(services, authorId) ? undefined : 'me',
        });
  if (lines.length === 0) lines.push({ line: '', items: [{ title: '' }] });
  // Whoever gets the task later reads its room from the start.
  const files = [...request.attachments, ...(await attachedForOthers(services, undefined, quote?.attachments ?? []))];

  const tasks: TaskView[] = [];
  const failures = new Map<LineItem, unknown>();
  for (const [index, item] of lines.flatMap(({ items }) => items).entries()) {
    const { title, notes, ...time } = item;
    // A pasted list may have thousands of lines; other callers are served between them.
    if (index > 0) await nextRound();
    const line = {
      text: notes ? `${title}\n${notes}` : title,
      ...time,
      clientId: `${request.clientId}:${index}`,
      attachments: index === 0 ? files : [],
    };
    try {
      tasks.push(quickTask(services, { ...line, quest, to, origin, quote, about, pasted }, authorId).task);
    } catch (error) {
      failures.set(item, error);
      services.log.warn('a typed line became no task', { error: errorText(error) });
    }
  }
  const [reason] = failures.values();
  if (tasks.length === 0) throw reason;
  const failed = lines.flatMap(({ line, items }) => {
    const left = items.filter((item) => failures.has(item));
    return left.length === items.length ? line.trim() : left.map(({ title }) => title);
  });
  return { tasks, failed, ...(failures.size > 0 && { why: errorData(reason).message }) };
}

/**
 * What the author may not see reads exactly like what does not exist. `partner` is the person to whom they said it, alone
 * with them; `about` the line that the words answer.
 */
function lineOrigin(
  services: Services,
  from: LineFrom | undefined,
  authorId: string,
  hasWords: boolean,
): { origin?: Origin; quote?: Message; partner?: string; about?: Message } {
  if (from === undefined) return {};
  if (typeof from === 'string') return { origin: { ...origins[from] } };
  const originOf = (chatId: string) => chatOrigin(chatId, chatTitleOf(services, chatId, humanId));
  if ('chat' in from) {
    if (!timesRead(services, authorId, from.chat)) throwNotFound('Chat', { conversationId: from.chat });
    return { origin: originOf(from.chat), partner: onlyPartner(services, from.chat, authorId) };
  }
  const quote = services.chats.message(from.message);
  const times = quote && timesRead(services, authorId, quote.conversationId);
  if (!quote || !times || !readsTime({ times }, quote.createdAt)) throwNotFound('Message', { messageId: from.message });
  // What they say themselves is for the other one. Of what was said to them, they decide.
  const partner =
    hasWords || quote.authorId === authorId ? onlyPartner(services, quote.conversationId, authorId) : undefined;
  const answered = quote.replyTo ? services.chats.message(quote.replyTo) : undefined;
  const about = hasWords ? quote : answered && readsTime({ times }, answered.createdAt) ? answered : undefined;
  return { origin: originOf(quote.conversationId), quote, partner, about };
}

/** Nothing when the author does not read the chat at all. */
function timesRead({ db, chats }: Services, authorId: string, chatId: string): ReadTimes | undefined {
  return isPersonId(authorId) ? colleagueChatAccess(db, authorId, chatId)?.times : chats.get(chatId) && 'all';
}
