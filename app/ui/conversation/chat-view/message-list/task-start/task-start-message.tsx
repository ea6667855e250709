import { isPersonTextLine, quoteHiddenText } from '../../../../../../common/chats/line-rules.ts';
import { humanId, isHumanId } from '../../../../../../common/ids.ts';
import type { Attachment } from '../../../../../../common/records/message.ts';
import type { Task } from '../../../../../../common/records/task.ts';
import { isHumanTodo } from '../../../../../../common/tasks/attention.ts';
import { minuteMs } from '../../../../../../common/time/durations.ts';
import { lazyView } from '../../../../controls/lazy.tsx';
import { useContextMenu } from '../../../../controls/menus/use-context-menu.ts';
import { fullTime, shortTime } from '../../../../controls/time-texts.ts';
import { isSettled, type Line } from '../../../../data/lines/line.ts';
import { useTask } from '../../../../data/tasks/use-task.ts';
import { MessageAttachments } from '../../../attachments/message-attachments.tsx';
import { MessageBody } from '../message-row/body/message-body.tsx';
import { MessageAuthor } from '../message-row/message-author.tsx';
import { rowClass } from '../message-row/message-row.tsx';
import { keptQuote } from '../status/kept-quote.ts';

const LazyTodoCard = lazyView(async () => (await import('../../../../tasks/todo/todo-card.tsx')).TodoCard);

export function TaskStartMessage({ roomId, lines }: { roomId: string; lines: readonly Line[] }) {
  const task = useTask(roomId);
  const start = task && taskStartLine(task, roomId, lines);
  const menu = useContextMenu(
    async () => (task ? (await import('../../../../tasks/actions/task-menu.ts')).taskMenu(task) : []),
    { touchByButton: true },
  );
  if (!task || !start) return null;
  const { authorId, body, files, tool, said } = start;
  const message: Line = {
    id: `start_${task.id}`,
    conversationId: roomId,
    seq: 0,
    authorId,
    // As a person's text, it shows asks and mini-apps as code.
    authorKind: 'human',
    kind: 'text',
    body,
    attachments: files,
    mentions: [],
    priority: 'normal',
    state: 'final',
    silent: true,
    meta: {},
    createdAt: task.createdAt,
  };
  return (
    <>
      {tool && (
        <div>
          <LazyTodoCard task={task} untitled={said} />
        </div>
      )}
      {(body || files.length > 0) && (
        <article
          class={rowClass({ authorId, authorKind: isHumanId(authorId) ? 'human' : 'agent' })}
          data-message-id={message.id}
          tabIndex={-1}
          {...menu}
        >
          {authorId !== humanId && <MessageAuthor authorId={authorId} />}
          <div class="message-content">
            {body && <MessageBody message={message} />}
            {files.length > 0 && <MessageAttachments attachments={files} />}
          </div>
          <footer class="message-foot">
            <time title={`Started ${fullTime(task.createdAt)}`}>{shortTime(task.createdAt)}</time>
          </footer>
        </article>
      )}
    </>
  );
}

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
function taskStartLine(task: Task, roomId: string, lines: readonly Line[]): TaskStartLine | undefined {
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
