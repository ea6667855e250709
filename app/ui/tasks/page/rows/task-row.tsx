import { humanId } from '../../../../../common/ids.ts';
import type { JsonObject } from '../../../../../common/json.ts';
import { isRequest } from '../../../../../common/records/is-request.ts';
import { askContext, askQuestion } from '../../../../../common/tasks/cards/card-texts.ts';
import { holderOf, isOpenTask } from '../../../../../common/tasks/task-state.ts';
import { Button } from '../../../controls/button.tsx';
import { classes } from '../../../controls/classes.ts';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { Icon } from '../../../controls/icon.tsx';
import type { IconName } from '../../../controls/icon-names.ts';
import { memo } from '../../../controls/memo.ts';
import { useContextMenu } from '../../../controls/menus/use-context-menu.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import { pageTimeZone } from '../../../data/calendar/calendar-window.ts';
import { authorName } from '../../../data/organisation.ts';
import type { TaskRecord } from '../../../data/tasks/task-records.ts';
import { taskRecords } from '../../../data/tasks/task-store.ts';
import { compactLayout } from '../../../foundation/layout.ts';
import { pageNow } from '../../../foundation/minute-clock.ts';
import { finishTodo } from '../../actions/change-task.ts';
import { MoreButton } from '../../actions/more-button.tsx';
import { taskMenu } from '../../actions/task-menu.ts';
import { directAnswer, mayChange } from '../../actions/todo-rules.ts';
import { justAnswered } from '../../board/task-board.ts';
import { questOf } from '../../board/task-parts.ts';
import { openTask } from '../../open-task.ts';
import { QuestDot } from '../../quest-dot.tsx';
import { marksOfTask } from '../../task-fields.tsx';
import { checklistProgress } from '../../task-progress.ts';
import { isAskTodo, isPersonTask } from '../../task-rules.ts';
import { ageText, doneText, onlyMeTip, taskTimeText, taskWho } from '../../task-texts.ts';
import { TodoWidget } from '../../todo/todo-widget.tsx';
import { AskCard } from '../cards/ask-card.tsx';
import { isSelected, NewsDot } from './row-marks.tsx';
import './task-row.css';

const answeredOnCard: unknown[] = ['choice', 'approve', 'confirm'];

export const TaskRow = memo(({ id }: { id: string }) => {
  const task = taskRecords.get(id);
  const answered = justAnswered(id);
  // A card keeps its size while it rests.
  const asks = task && isAskTodo(answered ? { ...task, status: 'open' } : task);
  return task && (asks ? <AskRow task={task} answered={answered} /> : <TodoRow task={task} answered={answered} />);
});

interface RowProps {
  task: TaskRecord;
  /** Just now; the row is about to leave. */
  answered: boolean;
}

function AskRow({ task, answered }: RowProps) {
  const [question, context] = [askQuestion(task), askContext(task)];
  return (
    <div
      class={classes(answered && 'answered')}
      data-task={task.id}
      inert={answered}
      {...useContextMenu(() => taskMenu(task))}
    >
      <AskCard
        from={[task.createdBy]}
        question={question}
        context={context}
        since={task.createdAt}
        openId={task.id}
        aboutId={task.parentId}
        chatId={isRequest(task) ? task.ledger.askedIn : undefined}
        meta={answered ? ' · answered' : ''}
        more={compactLayout.value && <MoreButton task={task} />}
      >
        {answeredOnCard.includes(task.widget?.type) ? (
          <TodoWidget
            task={task}
            said={[question, context]}
            onAnswered={(title) => showToast({ title, body: question }, 4000)}
          />
        ) : (
          <div>
            <Button variant="primary" onClick={() => openTask(task.id)}>
              Open
            </Button>
          </div>
        )}
      </AskCard>
    </div>
  );
}

function TodoRow({ task, answered }: RowProps) {
  const { id, title, widget, createdBy } = task;
  const [now, zone, open, quest] = [pageNow(), pageTimeZone.value, isOpenTask(task), questOf(task)];
  // It keeps its size while it rests, or the rows below would move away from the next tick.
  const time = open || answered ? taskTimeText(answered ? { ...task, status: 'open' } : task, now, zone) : undefined;
  const marks = open ? marksOfTask(task) : [];
  const checklist = open ? checklistProgress(task) : undefined;
  return (
    <div
      class={classes('task-row', !open && 'closed')}
      data-task={id}
      data-answers
      {...useContextMenu(() => taskMenu(task))}
    >
      <CheckButton task={task} answered={answered} />
      <button type="button" class="grow" aria-current={isSelected(id) || undefined} onClick={() => openTask(id)}>
        <span class="title">
          <NewsDot task={task} />
          {marks.map(
            ({ sign, text }) =>
              sign && (
                <b key={text} class="toned tone-error" role="img" aria-label={text} title={text}>
                  {sign}{' '}
                </b>
              ),
          )}
          {title}
        </span>
        <small class="meta">
          {quest && (
            <span>
              <QuestDot questId={quest.id} /> {quest.title}
            </span>
          )}
          {!isPersonTask(task) && <span>{taskWho(holderOf(task))}</span>}
          {!isPersonTask(task) && open && <span>{ageText(task.createdAt, now)}</span>}
          {createdBy !== humanId && <span>from {authorName(createdBy)}</span>}
          {time && <span class={classes(time.late && 'toned tone-error')}>{time.text}</span>}
          {checklist && <span>{checklist.text}</span>}
          {task.private && <span title={onlyMeTip}>Only me</span>}
          {marks.map(({ sign, text }) => !sign && <span key={text}>{text}</span>)}
          {!open && !answered && <span>{task.status === 'dropped' ? 'dropped' : doneText(task, now, zone)}</span>}
        </small>
      </button>
      {widget && widget.type !== 'confirm' && <Icon name={widgetIcon(widget)} size={16} class="muted" />}
      {compactLayout.value && <MoreButton task={task} />}
    </div>
  );
}

function CheckButton({ task, answered }: RowProps) {
  const [busy, run] = useBusyAction();
  const direct = mayChange(task, 'tasks.finish') && task.kind !== 'quest' ? directAnswer(task) : undefined;
  const closed = answered || !isOpenTask(task);
  return (
    <button
      type="button"
      class="tick touch-target"
      aria-label={closed ? 'Done' : `${direct ? 'Done' : 'Open'}: ${task.title}`}
      title={closed || direct ? 'Done' : 'Open it to answer'}
      disabled={closed || busy}
      onClick={() => (direct ? run(() => finishTodo(task, direct.answer)) : openTask(task.id))}
    >
      {closed && <Icon name={task.status === 'dropped' ? 'x' : 'check'} size={10} />}
    </button>
  );
}

const widgetIcons = new Map<unknown, IconName>([
  ['app', 'app-window'],
  ['approve', 'shield-check'],
  ['timer', 'clock'],
  ['upload', 'paperclip'],
  ['checklist', 'list-checks'],
  ['form', 'pencil-simple'],
  ['choice', 'chat-circle-dots'],
  ['review', 'magnifying-glass'],
]);

function widgetIcon({ type, mode }: JsonObject): IconName {
  if (type === 'record') return mode === 'video' ? 'camera' : mode === 'screen' ? 'monitor' : 'microphone';
  return widgetIcons.get(type) ?? 'check-circle';
}
