import { humanId, isHumanId } from '../../../../../../common/ids.ts';
import { lazyView } from '../../../../controls/lazy.tsx';
import { useContextMenu } from '../../../../controls/menus/use-context-menu.ts';
import { fullTime, shortTime } from '../../../../controls/time-texts.ts';
import type { Line } from '../../../../data/lines/line.ts';
import { useTask } from '../../../../data/tasks/use-task.ts';
import { MessageAttachments } from '../../../attachments/message-attachments.tsx';
import { MessageBody } from '../message-row/body/message-body.tsx';
import { MessageAuthor } from '../message-row/message-author.tsx';
import { rowClass } from '../message-row/message-row.tsx';
import { taskStartLine } from './task-start-line.ts';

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
