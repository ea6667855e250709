import { useEffect, useState } from 'preact/hooks';
import { humanId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import type { ScheduleSpec } from '../../../../common/schedules/schedule-spec.ts';
import { holderOf, isOpenTask, rootTaskId } from '../../../../common/tasks/task-state.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { startOfWeek } from '../../../../common/time/week.ts';
import { Button } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Icon } from '../../controls/icon.tsx';
import { ListHeading } from '../../controls/layout/list-row.tsx';
import { MarkdownView } from '../../controls/markdown/markdown-view.tsx';
import { Meter } from '../../controls/meter.tsx';
import { Tag } from '../../controls/tag.tsx';
import { elapsedLabel, relativeTime } from '../../controls/time-texts.ts';
import { MessageList } from '../../conversation/chat-view/message-list/message-list.tsx';
import { scheduleSpecText } from '../../conversation/schedules/schedule-phrase.ts';
import { pageTimeZone } from '../../data/calendar/calendar-window.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { useOnThisPc } from '../../data/company-pcs.ts';
import { holdLines, loadLinesOnce } from '../../data/lines/lines-store.ts';
import { scheduleList } from '../../data/lists.ts';
import { mayCall } from '../../data/may-change.ts';
import { authorName } from '../../data/organisation.ts';
import { today } from '../../data/page-clock.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { useTask } from '../../data/tasks/use-task.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { pageNow } from '../../foundation/minute-clock.ts';
import { route } from '../../foundation/routes/router.ts';
import { takeTask } from '../actions/change-task.ts';
import { decliningId } from '../actions/todo-rules.ts';
import { nextReminder } from '../board/next-reminder.ts';
import { partsOf } from '../board/task-parts.ts';
import { rangeOf } from '../calendar/calendar-entries.ts';
import { TaskGlyph } from '../chip/task-chip.tsx';
import { openTask } from '../open-task.ts';
import { marksOfTask, TaskControls } from '../task-fields.tsx';
import { taskProgress } from '../task-progress.ts';
import { isAskedIn, isPersonTask } from '../task-rules.ts';
import { doneText, onlyMeTip, reminderText, taskTimeText, taskWho } from '../task-texts.ts';
import { TodoTools } from '../todo/todo-tools.tsx';
import { holdUpText } from '../work-state.ts';
import { ChecklistSection } from './checklist-section.tsx';
import { DoneWhen, FactsActions, PlanSummary, TaskAge } from './facts.tsx';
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
  const note = nextReminder([task, ...parts]);
  const holdUp = holdUpText(task, now, pageTimeZone.value);
  const repeat = task.widget?.type === 'timer' && (task.widget.repeat as string | ScheduleSpec | undefined);
  // An open to-do is answered on its card at the start of the room.
  const showsTools =
    isPersonTask(task) && task.kind !== 'quest' && (!isOpenTask(task) || decliningId.value === task.id);
  return (
    <section class="task-facts stack" aria-label="Task">
      <FactsActions task={task} />
      <div class="line wrap">
        <TaskControls task={task} />
        {marksOfTask(task).map(({ sign, text }) => (
          <Tag key={text} tone={sign ? 'warn' : undefined}>
            {presentTexts([sign, text]).join(' ')}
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
          {reminderText(note, now, pageTimeZone.value)}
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
  const since = rangeOf(startOfWeek(today.value)).from;
  const worked = useLoad(() => rpc.call('tasks.get', { id: task.id, workedSince: since }), [task.id, since]).data
    ?.workedMs;
  const onThisPc = useOnThisPc();
  const { text, percent } = taskProgress(task, parts);
  return (
    <Meter label={text} reading={worked ? `AI this week${onThisPc} ${elapsedLabel(0, worked)}` : ''} value={percent} />
  );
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

function PartRow({ part, open, onToggle }: { part: TaskRecord; open: boolean; onToggle(): void }) {
  const declining = decliningId.value === part.id;
  const answeredHere = isPersonTask(part) && (declining || !isAskedIn(part, rootTaskId(part)));
  return (
    <div class={classes('part', !isOpenTask(part) && 'closed')}>
      <button type="button" class="list-row" aria-expanded={open} onClick={onToggle}>
        <TaskGlyph status={part.status} running={part.running} size={16} />
        <span class="grow">
          <span class="title">{part.title}</span>
          <small>{presentTexts([taskWho(holderOf(part)), partSubText(part)]).join(' · ')}</small>
          <PlanSummary task={part} />
        </span>
      </button>
      {open && (
        <div class="stack">
          {part.assigneeKind === 'human' && isOpenTask(part) && (
            <div>
              <TaskControls task={part} />
            </div>
          )}
          <TaskAge task={part} />
          {part.notes && <MarkdownView text={part.notes} />}
          <DoneWhen task={part} />
          <ChecklistSection task={part} />
          {answeredHere && (part.widget || !isOpenTask(part) || declining) && <TodoTools task={part} />}
          <FactsActions task={part} />
          {chatsById.has(part.id) && <EarlierLines chatId={part.id} />}
        </div>
      )}
    </div>
  );
}

function partSubText(part: TaskRecord): string | undefined {
  const [now, zone] = [pageNow(), pageTimeZone.value];
  if (!isOpenTask(part)) return part.status === 'done' ? doneText(part, now, zone) : 'dropped';
  return holdUpText(part, now, zone) ?? taskTimeText(part, now, zone)?.text;
}

/** The room that a part had while it was a task of its own. */
function EarlierLines({ chatId }: { chatId: string }) {
  const [open, setOpen] = useState(false);
  const { loading, error } = useLoad(async () => open && loadLinesOnce(chatId), [chatId, open]);
  useEffect(() => (open ? holdLines(chatId) : undefined), [chatId, open]);
  return (
    <div>
      <Button
        variant="ghost"
        icon={open ? 'caret-down' : 'caret-right'}
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        Earlier lines
      </Button>
      {error && <p role="alert">The earlier lines could not be loaded</p>}
      {open && !error && (
        <div class="earlier">
          <MessageList conversationId={chatId} loading={loading} />
        </div>
      )}
    </div>
  );
}
