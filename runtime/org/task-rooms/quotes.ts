// A room may quote the line that asked for its task, but only to people who could read it where it was said.
import { quoteHiddenText } from '../../../common/chats/line-rules.ts';
import { setFields } from '../../../common/columns.ts';
import { isHumanId, isPersonId, systemId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Task } from '../../../common/records/task.ts';
import { assigneeOf, rootTaskId } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';
import { couldSeeQuote, withoutQuote } from '../../visibility/quoted-lines.ts';

const searchedLines = 500;

/** Before colleagues join a room: takes out the quoted words they had no sight of. */
export function hideUnseenQuotes(services: Services, roomId: string, newMemberIds: readonly string[]): void {
  const people = newMemberIds.filter(isPersonId);
  if (people.length === 0) return;
  const { tasks } = services;
  for (const task of [tasks.repo.get(roomId) ?? [], tasks.repo.children(roomId)].flat())
    if (hideQuotedNote(services, task, people) !== task) tasks.emitStored(task.id);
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

/**
 * A line that a task's notes quote stays where it was said, unless all who are to read the notes can read it there. Gives the
 * task as it is then stored.
 */
export function hideQuotedNote(services: Services, task: Task, readers?: readonly string[]): Task {
  const hidden = withoutQuote(services, task, task.ledger.quoted ? (readers ?? readersOf(services, task)) : []);
  if (hidden === task) return task;
  return services.tasks.mutate(task.id, (draft) => {
    draft.notes = hidden.notes;
    setFields(draft.ledger, { quoted: undefined, changes: hidden.ledger.changes });
  });
}

function readersOf({ chats }: Services, task: Task): string[] {
  return [assigneeOf(task), ...chats.members(rootTaskId(task)).map(({ memberId }) => memberId)];
}

/** The person whose own words a line of the room quotes as the request for this very task. */
export function quotedAskerOf(task: Task, line: Message): string | undefined {
  const quotesRequest = showsQuote(line) && line.meta.status?.details?.taskId === task.id;
  return quotesRequest && isHumanId(task.createdBy) ? task.createdBy : undefined;
}

function showsQuote({ kind, meta: { status } }: Message): boolean {
  return kind === 'status' && Boolean(status?.details?.quote) && status?.text !== quoteHiddenText;
}
