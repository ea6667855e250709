import './task-overview.css';
import { signal } from '@preact/signals';
import { Button, IconButton } from '../../controls/button.tsx';
import { useTask } from '../../data/tasks/use-task.ts';
import { partsOf } from '../board/task-parts.ts';
import { taskProgress } from '../task-progress.ts';
import { TaskFactsPanel } from './task-facts-panel.tsx';

/** The tasks whose parts the person has folded away. */
const folded = signal<readonly string[]>([]);

/** What a quest is made of, above its conversation. */
export function TaskOverview({ roomId }: { roomId: string }) {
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
