// A room may quote the line that asked for its task, but only to people who could read it where it was said.
import { quoteHiddenText } from '../../../common/chats/line-rules.ts';
import { humanId, isHumanId, isPersonId, systemId } from '../../../common/ids.ts';
import { asObject, asText, isPlainObject } from '../../../common/json.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Task } from '../../../common/records/task.ts';
import { rootTaskId } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';
import { colleagueChatAccess, readsTime } from '../../visibility/chat-access.ts';

const searchedLines = 500;
/** As `quotedNote` writes it. */
const quotation = /^.+ wrote:\n(?:>.*(?:\n|$))+/m;

export function couldSeeQuote(services: Services, personIds: readonly string[], quote: unknown): boolean {
  const { conversationId, at } = isPlainObject(quote) ? quote : { conversationId: undefined, at: undefined };
  return personIds.every((personId) => {
    if (personId === humanId) return true;
    const access =
      typeof conversationId === 'string' ? colleagueChatAccess(services.db, personId, conversationId) : undefined;
    return access !== undefined && typeof at === 'number' && readsTime(access, at);
  });
}

/** Before colleagues join a room: takes out the quoted words they had no sight of. */
export function hideUnseenQuotes(services: Services, roomId: string, newMemberIds: readonly string[]): void {
  const people = newMemberIds.filter(isPersonId);
  if (people.length === 0) return;
  for (const line of services.chats.messages(roomId, { limit: searchedLines })) {
    const { status } = line.meta;
    if (!status || !showsQuote(line) || couldSeeQuote(services, people, status.details?.quote)) continue;
    services.db.tx(() => {
      services.chats.removeMessage(line.id, systemId);
      const about = { authorId: line.authorId, taskId: line.taskId ?? roomId };
      services.chats.status(roomId, { ...status, text: quoteHiddenText }, about);
    });
  }
}

/** A task's notes for somebody who gets it: a line that is quoted there stays where it was said, unless they can read it there. */
export function notesFor(services: Services, task: Task, personId: string): string {
  const request = services.chats
    .messages(rootTaskId(task), { limit: searchedLines })
    .find(({ meta: { status } }) => status?.details?.quote && status.details.taskId === task.id);
  if (!request) return task.notes;
  const message = (id: unknown) => services.chats.message(asText(id));
  const line = message(asObject(request.meta.status?.details?.quote).messageId);
  const quoted = [line, ...(line?.replyTo ? [message(line.replyTo)] : [])];
  const couldSee = (one: Message | undefined) =>
    one && couldSeeQuote(services, [personId], { conversationId: one.conversationId, at: one.createdAt });
  return quoted.every(couldSee) ? task.notes : task.notes.replace(quotation, `${quoteHiddenText}\n`).trimEnd();
}

/** The person whose own words a line of the room quotes as the request for this very task. */
export function quotedAskerOf(task: Task, line: Message): string | undefined {
  const quotesRequest = showsQuote(line) && line.meta.status?.details?.taskId === task.id;
  return quotesRequest && isHumanId(task.createdBy) ? task.createdBy : undefined;
}

function showsQuote({ kind, meta: { status } }: Message): boolean {
  return kind === 'status' && Boolean(status?.details?.quote) && status?.text !== quoteHiddenText;
}
