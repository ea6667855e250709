import { newId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import { maxDeclineReason } from '../../../../common/written-limits.ts';
import { Button } from '../../controls/button.tsx';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useDraftText } from '../../controls/hooks/use-draft.ts';
import { press } from '../../conversation/outbox/press.ts';
import { putTask } from '../../data/tasks/task-store.ts';
import { decliningId } from '../actions/todo-rules.ts';
import { useFirstFocus } from '../use-first-focus.ts';

export function DeclineForm({ task }: { task: Task }) {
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
