import type { Task } from '../../../../common/records/task.ts';
import { appAnchor } from '../../../../common/tasks/app-anchor.ts';
import { capitalized } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { pageTimeZone } from '../../data/calendar/calendar-window.ts';
import { isOpenTask } from '../../data/tasks/task-records.ts';
import { decliningId } from '../actions/todo-rules.ts';
import { pageNow } from '../board/page-clock.ts';
import { doneText } from '../task-texts.ts';
import { DeclineForm } from './decline-form.tsx';
import { TodoAppFrame } from './todo-app-frame.tsx';
import { TodoBrowser } from './todo-browser.tsx';
import { TodoWidget } from './todo-widget.tsx';

/** What the person can do with a to-do, under it. */
export function TodoTools({ task }: { task: Task }) {
  if (task.assigneeKind !== 'human') return null;
  if (!isOpenTask(task)) {
    const ending = task.status === 'dropped' ? 'dropped' : doneText(task, pageNow(), pageTimeZone.value);
    return <p class="muted">{presentTexts([capitalized(ending), task.result?.summary]).join(' · ')}</p>;
  }
  if (decliningId.value === task.id) return <DeclineForm task={task} />;
  const app = appAnchor(task.widget);
  if (app) return <TodoAppFrame chatId={task.conversationId ?? ''} messageId={app.messageId} index={app.index} />;
  return (
    <>
      <TodoBrowser task={task} />
      <TodoWidget task={task} said={[task.title, task.notes]} />
    </>
  );
}
