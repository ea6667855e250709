import { useEffect } from 'preact/hooks';
import { splitMessageParts } from '../../../../common/blocks/message/split-message-parts.ts';
import { newId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import { appAnchor } from '../../../../common/tasks/app-anchor.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { capitalized } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { maxDeclineReason } from '../../../../common/written-limits.ts';
import { Button } from '../../controls/button.tsx';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useDraftText } from '../../controls/hooks/use-draft.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Spinner } from '../../controls/spinner.tsx';
import { answerKey } from '../../conversation/blocks/asks/receipts.ts';
import { MiniAppFrame } from '../../conversation/mini-apps/mini-app-frame.tsx';
import { press } from '../../conversation/outbox/press.ts';
import { showMessage } from '../../conversation/show-message.ts';
import { pageTimeZone } from '../../data/calendar/calendar-window.ts';
import { withoutHandles } from '../../data/lines/hidden-keys.ts';
import { holdLines, linesOf, loadLinesOnce } from '../../data/lines/lines-store.ts';
import { putTask } from '../../data/tasks/task-store.ts';
import { pageNow } from '../../foundation/minute-clock.ts';
import { decliningId } from '../actions/todo-rules.ts';
import { doneText } from '../task-texts.ts';
import { useFirstFocus } from '../use-first-focus.ts';
import { TodoBrowser } from './todo-browser.tsx';
import { TodoWidget } from './todo-widget.tsx';

/** What the person can do with a to-do, under it. */
export function TodoTools({ task }: { task: Task }) {
  if (task.assigneeKind !== 'human') return null;
  if (!isOpenTask(task)) {
    const ending = task.status === 'dropped' ? 'dropped' : doneText(task, pageNow(), pageTimeZone.value);
    return (
      <p class="muted">{presentTexts([capitalized(ending), withoutHandles(task.result?.summary ?? '')]).join(' · ')}</p>
    );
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

/** The mini-app stays in its message; when that is not among the loaded lines, a button leads there. */
function TodoAppFrame({ chatId, messageId, index }: { chatId: string; messageId: string; index: number }) {
  useEffect(() => holdLines(chatId), [chatId]);
  const { loading } = useLoad(() => loadLinesOnce(chatId), [chatId]);
  const body = linesOf(chatId).find(({ id }) => id === messageId)?.body ?? '';
  const app = splitMessageParts(body).find((part) => part.kind === 'app' && part.index === index);
  if (app?.kind === 'app')
    return <MiniAppFrame messageId={messageId} index={index} attrs={app.attrs} html={app.html} />;
  return (
    <div>
      {loading ? <Spinner size={16} /> : <Button onClick={() => showMessage(chatId, messageId)}>Open in chat</Button>}
    </div>
  );
}

function DeclineForm({ task }: { task: Task }) {
  const reason = useDraftText(`decline.${task.id}`);
  const [busy, run] = useBusyAction();
  const field = useFirstFocus<HTMLFormElement>();
  const close = () => (decliningId.value = undefined);
  function end(): void {
    reason.end();
    close();
  }

  async function send(event: Event): Promise<void> {
    event.preventDefault();
    const params = { id: task.id, reason: reason.text.trim(), clientId: newId('up') };
    const call = { method: 'todos.decline', params } as const;
    await run(async () => {
      if (task.widget?.type === 'record') {
        const { giveUpRecording } = await import('../../voice/recordings/give-up-recording.ts');
        if (!(await giveUpRecording(answerKey({ kind: 'task', taskId: task.id })))) return;
      }
      const declined = await press(call, { task, title: task.title });
      if (declined) putTask(declined);
      end();
    }, 'Could not decline');
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    close();
  }

  return (
    <form class="stack" ref={field} onSubmit={send}>
      <TextInput
        aria-label="Why you can't do this"
        placeholder="Why not? (optional)"
        maxChars={maxDeclineReason}
        {...reason.field}
        onKeyDown={onKeyDown}
      />
      <div class="line">
        <Button type="submit" variant="primary" busy={busy}>
          Send
        </Button>
        <Button variant="ghost" disabled={busy} onClick={end}>
          Cancel
        </Button>
      </div>
    </form>
  );
}
