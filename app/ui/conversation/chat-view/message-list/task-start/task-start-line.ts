import { isPersonTextLine, quoteHiddenText } from '../../../../../../common/chats/line-rules.ts';
import { isHumanId } from '../../../../../../common/ids.ts';
import type { Attachment } from '../../../../../../common/records/message.ts';
import type { Task } from '../../../../../../common/records/task.ts';
import { minuteMs } from '../../../../../../common/time/durations.ts';
import type { Line } from '../../../../data/lines/line.ts';
import { isSettled } from '../../../../data/lines/line.ts';
import { isHumanTodo } from '../../../../data/tasks/attention.ts';
import { keptQuote } from '../status/kept-quote.ts';

interface TaskStartLine {
  authorId: string;
  body: string;
  files: Attachment[];
  /** The task's own card stands above. */
  tool: boolean;
  /** The lines say the task's title. */
  said: boolean;
}

/** What a task's room shows before its first line, so that it never opens without saying what it is about. */
export function taskStartLine(task: Task, roomId: string, lines: readonly Line[]): TaskStartLine | undefined {
  if (task.parentId || task.id !== roomId || (task.messageId && (task.conversationId ?? roomId) === roomId))
    return undefined;
  const tool = isHumanTodo(task);
  const quote = taskQuote(task, lines);
  const opensWithAsk = startsWithOwnLine(task, lines);
  const carried = new Set(quote ? lines.flatMap(({ attachments }) => attachments.map(({ fileId }) => fileId)) : []);
  const files = opensWithAsk && !quote ? [] : (task.files ?? []).filter(({ fileId }) => !carried.has(fileId));
  const askShows = quote !== undefined || opensWithAsk;
  if (askShows && !tool && files.length === 0) return undefined;
  const doneWhen = task.doneWhen?.trim() && `**Done when:** ${task.doneWhen.trim()}`;
  const body = askShows ? '' : [!tool && task.title.trim(), task.notes.trim(), doneWhen].filter(Boolean).join('\n\n');
  const authorId = quote && (files.length > 0 || !opensWithAsk) ? quote.authorId : task.createdBy;
  return { authorId, body, files, tool, said: askShows };
}

function taskQuote(task: Task, lines: readonly Line[]) {
  const line = lines.find((one) => keptQuote(one) && one.meta.status?.details?.taskId === task.id);
  const quote = line && isHumanId(task.createdBy) ? keptQuote(line) : undefined;
  return quote?.text === quoteHiddenText ? undefined : quote;
}

function startsWithOwnLine({ id, createdBy, createdAt }: Task, lines: readonly Line[]): boolean {
  const first = lines.find((line) => line.kind !== 'status' && isSettled(line));
  if (!first || !isPersonTextLine(first)) return false;
  return first.authorId === createdBy && first.taskId === id && first.createdAt - createdAt < minuteMs;
}
