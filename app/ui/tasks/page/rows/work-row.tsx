import type { Task } from '../../../../../common/records/task.ts';
import { holderOf, isOpenTask, teamWord } from '../../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { AgentAvatar } from '../../../controls/avatars/agent-avatar.tsx';
import { classes } from '../../../controls/classes.ts';
import { Icon } from '../../../controls/icon.tsx';
import { memo } from '../../../controls/memo.ts';
import { useContextMenu } from '../../../controls/menus/use-context-menu.ts';
import { threadNews } from '../../../conversation/chat-list/thread-news.ts';
import { pageTimeZone } from '../../../data/calendar/calendar-window.ts';
import { withoutHandles } from '../../../data/lines/hidden-keys.ts';
import { takesPart } from '../../../data/taking-part.ts';
import type { TaskRecord } from '../../../data/tasks/task-records.ts';
import { taskRecords } from '../../../data/tasks/task-store.ts';
import { compactLayout } from '../../../foundation/layout.ts';
import { pageNow } from '../../../foundation/minute-clock.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { MoreButton } from '../../actions/more-button.tsx';
import { taskMenu } from '../../actions/task-menu.ts';
import { nextReminder } from '../../board/next-reminder.ts';
import { isRunning } from '../../board/task-board.ts';
import { partsOf, recordsOf } from '../../board/task-parts.ts';
import { openTask } from '../../open-task.ts';
import { QuestDot } from '../../quest-dot.tsx';
import { checklistProgress, taskProgress } from '../../task-progress.ts';
import { isAskTodo, isPersonTask } from '../../task-rules.ts';
import { ageText, doneText, needsYouText, reminderText, stuckText, taskWho } from '../../task-texts.ts';
import { holdUpText } from '../../work-state.ts';
import { isSelected, NewsDot } from './row-marks.tsx';
import './task-row.css';

export const WorkRow = memo(({ id }: { id: string }) => <Work id={id} withAge />);
export const AskedRow = memo(({ id }: { id: string }) => <Work id={id} />);

function Work({ id, withAge }: { id: string; withAge?: boolean }) {
  const task = taskRecords.get(id);
  const menu = useContextMenu(() => (task ? taskMenu(task) : []));
  if (!task) return null;
  const [now, zone, who, parts] = [pageNow(), pageTimeZone.value, holderOf(task), partsOf(id)];
  const focus = focusPart(task, parts);
  const status = workStatusText(task, focus, now, zone);
  const ask = isOpenTask(task) ? pendingAsk(focus) : undefined;
  const note = nextReminder([task, ...parts]);
  const stuck = stuckText(focus, now);
  const result = task.status === 'done' ? resultText(task) : '';
  const figures = presentTexts([
    parts.length > 0 && taskProgress(task, parts).text,
    checklistProgress(focus)?.text,
    withAge && isOpenTask(focus) && ageText(task.createdAt, now),
  ]);
  return (
    <div class={classes('task-row work', !isOpenTask(task) && 'closed')} {...menu}>
      {who === teamWord ? <Icon name="users-three" size={20} class="muted" /> : <AgentAvatar agentId={who} size={20} />}
      <div class="grow">
        <button type="button" class="line" aria-current={isSelected(id) || undefined} onClick={() => openTask(id)}>
          <span class="title grow">
            <NewsDot task={task} />
            {task.title} {parts.length > 0 && <QuestDot questId={id} />}
          </span>
          <span class="count ellipsis">{taskWho(who)}</span>
        </button>
        <small class="meta">
          <span>
            {isRunning(focus) && <i class="quest-dot live" />}
            {ask ? (
              <button type="button" class="link touch-target" onClick={() => openTask(ask.id)}>
                {status}
              </button>
            ) : (
              status
            )}
          </span>
          {figures.map((figure) => (
            <span key={figure}>{figure}</span>
          ))}
          {stuck && <span class="toned tone-error">{stuck}</span>}
        </small>
        {result && <small class="result">{result}</small>}
        {note && (
          <small class="line">
            <Icon name="bell" size={12} />
            <span class="ellipsis">{reminderText(note, now, zone)}</span>
          </small>
        )}
      </div>
      {compactLayout.value && <MoreButton task={task} />}
    </div>
  );
}

/** "Done" alone says nothing more than the row does. */
function resultText({ result }: Task): string {
  const summary = withoutHandles(result?.summary.trim() ?? '');
  return /^done\.?$/i.test(summary) ? '' : cutText(summary, 300);
}

/** The part of the work that its row speaks of. */
function focusPart(task: TaskRecord, parts: readonly TaskRecord[]): TaskRecord {
  const runPart = isRunning(task) ? undefined : parts.find(isRunning);
  if (runPart || !isPersonTask(task)) return runPart ?? task;
  const working = parts.filter((part) => isOpenTask(part) && !isPersonTask(part));
  return working.find(({ status }) => status === 'open') ?? working[0] ?? task;
}

function pendingAsk(task: TaskRecord): TaskRecord | undefined {
  return [...partsOf(task.id), ...recordsOf(task.waitingOn?.ids ?? [])].find(isAskTodo);
}

function workStatusText(task: TaskRecord, focus: TaskRecord, now: number, zone: string): string {
  const [owner, title] = [taskWho(holderOf(focus)), cutText(focus.title, 60)];
  const suffix = focus === task ? '' : ` · ${title}`;
  const holdUp = holdUpText(focus, now, zone);
  const before = recordsOf(focus.dependsOn ?? []).find(isOpenTask);
  if (task.status === 'done') return doneText(task, now, zone);
  if (!takesPart(task)) return pcText('goes on without this PC');
  if (pendingAsk(focus)) return needsYouText + suffix;
  if (isRunning(focus)) return `${owner} is on ${focus === task ? 'it' : title}`;
  if (holdUp) return holdUp.replace(/^Waiting (?=on|for)/, 'waits ') + suffix;
  if (before) return `after ${before.title}${suffix}`;
  if (focus.assigneeKind === 'team') return 'Tamsel picks its owner';
  if (threadNews(task.id)) return `new message for you${suffix}`;
  return focus === task ? 'open' : `${owner} has ${title}`;
}
