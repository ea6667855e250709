import { humanId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import type { ChecklistItem } from '../../../../common/records/task-ledger.ts';
import { checklistOf } from '../../../../common/tasks/steps.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { AgentAvatar } from '../../controls/avatars/agent-avatar.tsx';
import { IconButton } from '../../controls/button.tsx';
import { Checkbox } from '../../controls/choices/checkbox.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { Menu } from '../../controls/menus/menu.tsx';
import { mayCall } from '../../data/may-change.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { takeTask, tickItem } from '../actions/change-task.ts';
import { assignTargets } from '../actions/give-targets.ts';
import { mayChange } from '../actions/todo-rules.ts';
import { openTask } from '../open-task.ts';
import { taskWho } from '../task-texts.ts';
import { PlanSummary } from './facts.tsx';
import './checklist-section.css';

export function ChecklistSection({ task }: { task: Task }) {
  const [busy, run] = useBusyAction();
  const items = checklistOf(task.ledger);
  const editable = isOpenTask(task) && mayChange(task);
  if (items.length === 0) return null;

  return (
    <section class="task-checklist" aria-label="Checklist">
      <PlanSummary task={task} />
      {items.map((item) => (
        <div key={item.id} class="line">
          <Checkbox
            label={item.text}
            checked={item.done}
            disabled={!editable || busy}
            onChange={(done) => run(() => tickItem(task, item, done))}
          />
          {item.owner && <ItemOwner owner={item.owner} taskId={item.taskId} />}
          {editable && !item.done && mayCall(task, 'tasks.handOverItem') && <HandOver task={task} item={item} />}
        </div>
      ))}
    </section>
  );
}

function ItemOwner({ owner, taskId }: { owner: string; taskId?: string }) {
  const name = taskWho(owner);
  return (
    <button
      type="button"
      class="touch-target"
      title={`Owner: ${name}${taskId ? ' · open their task' : ''}`}
      aria-label={`Handed to ${name}${taskId ? ' – open their task' : ''}`}
      disabled={!taskId}
      onClick={() => taskId && openTask(taskId)}
    >
      <AgentAvatar agentId={owner} size={20} />
    </button>
  );
}

function HandOver({ task, item }: { task: Task; item: ChecklistItem }) {
  const { button, popover } = usePopover();
  const { agents, people } = assignTargets(task);
  const handOver = (to: string) =>
    takeTask(
      rpc.call('tasks.handOverItem', { id: task.id, itemId: item.id, to }),
      'Could not hand over the checklist item',
    );
  const items = [{ id: humanId, name: 'Me', hint: undefined }, ...agents, ...people].map(({ id, name, hint }) => ({
    label: name,
    description: hint,
    onSelect: () => handOver(id),
  }));
  return (
    <>
      <IconButton icon="user-plus" size="small" label={`Hand over: ${item.text}`} {...button} />
      <Menu label="Hand over" sections={[{ title: 'Hand over', items }]} {...popover} />
    </>
  );
}
