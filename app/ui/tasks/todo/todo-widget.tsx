import { isRequest } from '../../../../common/records/is-request.ts';
import type { Task } from '../../../../common/records/task.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { AskFrame } from '../../conversation/blocks/asks/ask-frame.tsx';
import { takesPart } from '../../data/taking-part.ts';
import { finishTodo } from '../actions/change-task.ts';
import { mayChange } from '../actions/todo-rules.ts';
import { RequestWidget } from '../requests/request-widget.tsx';
import { todoBlock } from './todo-block.ts';
import './todo-widget.css';

interface TodoWidgetProps {
  task: Task;
  /** The texts that stand above the widget. */
  said: readonly string[];
  onAnswered?(receipt: string): void;
}

export function TodoWidget({ task, said, onAnswered }: TodoWidgetProps) {
  if (isRequest(task)) return <RequestWidget task={task} onAnswered={onAnswered} />;
  const block = todoBlock(task, said);
  const target = { kind: 'task', taskId: task.id } as const;
  if (!block) return <DoneButton task={task} />;
  return (
    <div class="todo-widget">
      <AskFrame
        key={JSON.stringify(task.widget)}
        block={block}
        target={target}
        authorId={task.createdBy}
        hasEnded={!takesPart(task)}
        onAnswered={onAnswered}
      />
    </div>
  );
}

function DoneButton({ task }: { task: Task }) {
  const [busy, run] = useBusyAction();
  if (!mayChange(task, 'tasks.finish')) return null;
  return (
    <div>
      <Button variant="primary" busy={busy} onClick={() => run(() => finishTodo(task))}>
        Done
      </Button>
    </div>
  );
}
