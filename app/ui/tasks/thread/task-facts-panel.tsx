import { useEffect, useState } from 'preact/hooks';
import { humanId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import type { ScheduleSpec } from '../../../../common/schedules/schedule-spec.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { Icon } from '../../controls/icon.tsx';
import { ListHeading } from '../../controls/layout/list-row.tsx';
import { Meter } from '../../controls/meter.tsx';
import { Tag } from '../../controls/tag.tsx';
import { elapsedLabel, relativeTime } from '../../controls/time-texts.ts';
import { scheduleSpecText } from '../../conversation/schedules/schedule-phrase.ts';
import { pageTimeZone } from '../../data/calendar/calendar-window.ts';
import { scheduleList } from '../../data/lists.ts';
import { mayCall } from '../../data/may-change.ts';
import { authorName } from '../../data/organisation.ts';
import { useTask } from '../../data/tasks/use-task.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { route } from '../../foundation/routes/router.ts';
import { takeTask } from '../actions/change-task.ts';
import { decliningId } from '../actions/todo-rules.ts';
import { nextNote } from '../board/next-note.ts';
import { pageNow, today } from '../board/page-clock.ts';
import { partsOf } from '../board/task-parts.ts';
import { rangeOf } from '../calendar/calendar-entries.ts';
import { weekStart } from '../calendar/dates.ts';
import { openTask } from '../open-task.ts';
import { taskProgress } from '../task-progress.ts';
import { isPersonTask } from '../task-rules.ts';
import { marksOf, noteText, onlyMeTip } from '../task-texts.ts';
import { TodoTools } from '../todo/todo-tools.tsx';
import { holdUpText } from '../work-state.ts';
import { ChecklistSection } from './checklist-section.tsx';
import { DoneWhen, FactsActions, TaskAge } from './facts.tsx';
import { PartRow } from './part-row.tsx';
import { useTaskAgentTime } from './task-agent-time.ts';
import { TimeChip } from './time-chip.tsx';
import './task-facts.css';

export function TaskFactsPanel({ roomId }: { roomId: string }) {
  const task = useTask(roomId);
  const routed = route.value.view === 'tasks' ? route.value.task : undefined;
  const [openPart, setOpenPart] = useState(routed);
  useEffect(() => setOpenPart(routed), [routed]);
  useEffect(() => scheduleList.hold(), []);
  if (!task) return null;
  const [now, parts] = [pageNow(), partsOf(task.id)];
  const asQuest = task.kind === 'quest' || parts.length > 0;
  const note = nextNote([task, ...parts]);
  const holdUp = holdUpText(task, now, pageTimeZone.value);
  const repeat = task.widget?.type === 'timer' && (task.widget.repeat as string | ScheduleSpec | undefined);
  // An open to-do is answered on its card at the start of the room.
  const showsTools =
    isPersonTask(task) && task.kind !== 'quest' && (!isOpenTask(task) || decliningId.value === task.id);
  return (
    <section class="task-facts stack" aria-label="Task">
      <FactsActions task={task} />
      <div class="line wrap">
        <TimeChip task={task} />
        {marksOf(task).map(({ mark, text }) => (
          <Tag key={text} tone="warn">
            {mark} {text}
          </Tag>
        ))}
        {task.private && <Tag title={onlyMeTip}>Only me</Tag>}
        {repeat && <Tag>repeats {scheduleSpecText(repeat)}</Tag>}
      </div>
      <TaskAge task={task} />
      {holdUp && <small>{holdUp}</small>}
      <DoneWhen task={task} />
      {asQuest && <QuestProgress task={task} parts={parts} />}
      <ChecklistSection task={task} />
      {!isOpenTask(task) && mayCall(task, 'tasks.runAgain') && <RunAgainButton task={task} />}
      {showsTools && <TodoTools task={task} />}
      {asQuest && (
        <div class="parts">
          <ListHeading>Parts</ListHeading>
          {parts.map((part) => (
            <PartRow
              key={part.id}
              part={part}
              open={part.id === openPart}
              onToggle={() => setOpenPart(part.id === openPart ? undefined : part.id)}
            />
          ))}
          {parts.length === 0 && <small>No parts yet.</small>}
        </div>
      )}
      {note && (
        <small class="line">
          <Icon name="bell" size={14} />
          {noteText(note, now, pageTimeZone.value)}
        </small>
      )}
      <small>
        Started by {task.createdBy === humanId ? 'you' : authorName(task.createdBy)} ·{' '}
        {relativeTime(task.createdAt, now)}
      </small>
    </section>
  );
}

function QuestProgress({ task, parts }: { task: Task; parts: readonly Task[] }) {
  const time = useTaskAgentTime(task, parts, rangeOf(weekStart(today.value)).from);
  const { text, percent } = taskProgress(task, parts);
  const aiTime = time?.runs ? `AI this week ${time.partial ? 'at least ' : ''}${elapsedLabel(0, time.ms)}` : '';
  return <Meter label={text} reading={aiTime} value={percent} />;
}

function RunAgainButton({ task }: { task: Task }) {
  const [busy, run] = useBusyAction();
  async function runAgain(): Promise<void> {
    const made = await takeTask(rpc.call('tasks.runAgain', { id: task.id }), 'Could not run it again');
    if (made) openTask(made.id);
  }
  return (
    <div>
      <Button icon="arrow-clockwise" busy={busy} onClick={() => run(runAgain)}>
        Run again
      </Button>
    </div>
  );
}
