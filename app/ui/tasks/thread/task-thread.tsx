import { signal } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import { rootTaskId } from '../../../../common/tasks/task-state.ts';
import { Button, IconButton } from '../../controls/button.tsx';
import { Centered, EmptyState } from '../../controls/empty-state.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Spinner } from '../../controls/spinner.tsx';
import { ChatView } from '../../conversation/chat-view/chat-view.tsx';
import { chatsById, upsertChat } from '../../data/chats/chat-store.ts';
import { liveDataShown } from '../../data/load/store-state.ts';
import { useTask } from '../../data/tasks/use-task.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith } from '../../foundation/link/rpc-error.ts';
import { chatPanel } from '../../foundation/page-signals.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { backButton } from '../../frame/header/cells.ts';
import { FrameHeader } from '../../frame/header/frame-header.tsx';
import { decliningId } from '../actions/todo-rules.ts';
import { partsOf } from '../board/task-parts.ts';
import { taskProgress } from '../task-progress.ts';
import { TaskFactsPanel } from './task-facts-panel.tsx';
import './task-overview.css';

/** The tasks whose parts the person has folded away. */
const folded = signal<readonly string[]>([]);

/** A task's room, which the runtime makes when it is first asked for. A part stands in its parent's. */
export function TaskThread({ taskId }: { taskId: string }) {
  const task = useTask(taskId);
  const ready = liveDataShown.value && rpc.isOpen;
  // Asked again when the task leaves the store, so that a deleted one does not spin for ever.
  const thread = useLoad(async () => (ready ? openThread(taskId) : undefined), [taskId, ready, task?.parentId, !task]);
  const roomId = thread.data ?? (task ? rootTaskId(task) : undefined);
  const showsFacts = roomId !== undefined && (roomId !== taskId || decliningId.value === taskId);

  useEffect(() => {
    if (showsFacts) chatPanel.value = 'details';
  }, [taskId, showsFacts]);

  const gone = task === null || thread.data === null;
  if (!gone && roomId && chatsById.has(roomId))
    return <ChatView conversationId={roomId} lead={<TaskOverview key={roomId} roomId={roomId} />} />;
  return (
    <>
      <FrameHeader lead={backButton(() => goTo.tasks())} title={task?.title} />
      <Centered>
        {gone ? (
          <EmptyState>This task is gone.</EmptyState>
        ) : thread.error ? (
          <>
            <EmptyState>This task could not be opened · {thread.error}</EmptyState>
            <Button onClick={thread.reload}>Retry</Button>
          </>
        ) : (
          <Spinner />
        )}
      </Centered>
    </>
  );
}

/** Null when the task is gone. */
function openThread(taskId: string): Promise<string | null> {
  return rpc.call('chats.thread', { taskId }).then(
    (room) => upsertChat(room).id,
    (error) => (failedWith(error, 'not_found') ? null : Promise.reject(error)),
  );
}

/** What a quest is made of, above its conversation. */
function TaskOverview({ roomId }: { roomId: string }) {
  const task = useTask(roomId);
  const parts = partsOf(roomId);
  if (!task || (task.kind !== 'quest' && parts.length === 0)) return null;
  const isFolded = folded.value.includes(roomId);
  const toggle = () =>
    (folded.value = isFolded ? folded.value.filter((id) => id !== roomId) : [...folded.value, roomId]);
  return (
    <div class="task-overview">
      {isFolded ? (
        <Button variant="ghost" icon="caret-right" aria-expanded={false} onClick={toggle}>
          {taskProgress(task, parts).text}
        </Button>
      ) : (
        <>
          <TaskFactsPanel roomId={roomId} />
          <IconButton icon="caret-up" size="small" label="Hide the parts" aria-expanded onClick={toggle} />
        </>
      )}
    </div>
  );
}
