import type { AskBlock } from '../../../../common/blocks/block.ts';
import { blockSpec, isAskBlock } from '../../../../common/blocks/catalog/block-catalog.ts';
import { normalizeBlock } from '../../../../common/blocks/normalize/normalize-block.ts';
import { asText } from '../../../../common/json.ts';
import { isRequest } from '../../../../common/records/is-request.ts';
import type { Task } from '../../../../common/records/task.ts';
import { simplePreset } from '../../../../common/tasks/todo-repeat.ts';
import { splitWords } from '../../../../common/text/fold-text.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { AskFrame } from '../../conversation/blocks/asks/ask-frame.tsx';
import { takesPart } from '../../data/taking-part.ts';
import { finishTodo } from '../actions/change-task.ts';
import { mayChange } from '../actions/todo-rules.ts';
import { RequestWidget } from '../requests/request-widget.tsx';
import './todo-widget.css';

const wording = ['title', 'question', 'action', 'instructions', 'why'];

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
  if (!block) {
    const isUnknown = task.widget !== undefined && !blockSpec(asText(task.widget.type));
    return (
      <>
        {isUnknown && <p class="muted">How this asks isn't known here. "Done" ends it without an answer.</p>}
        <DoneButton task={task} />
      </>
    );
  }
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

/** A to-do's widget as an ask, without the words that already stand above it. */
function todoBlock(task: Task, said: readonly string[]): AskBlock | undefined {
  const ask = askOf(task);
  if (!ask) return undefined;
  const echoes = Object.entries(ask).filter(([key, text]) => wording.includes(key) && isEcho(text, said));
  const block: AskBlock = { ...ask, ...Object.fromEntries(echoes.map(([key]) => [key, ''])) };
  if (block.type !== 'timer') return block;
  // A snooze moves the to-do's time, not the one that its widget was written with. How it repeats is stored as a rule.
  const at = task.at ? new Date(task.at).toISOString() : block.at;
  return { ...block, at, repeat: simplePreset(task.widget?.repeat) };
}

function askOf(task: Task): AskBlock | undefined {
  const { title, widget } = task;
  // A to-do that was switched to a review has nothing to look at, which no written block may lack.
  if (widget?.type === 'review' && widget.src === '')
    return { type: 'review', src: '', question: asText(widget.question) };
  const stored = { question: title, instructions: title, label: title, ...widget };
  const read = [widget, stored].map((one) => normalizeBlock(one)).find(({ ok }) => ok);
  return read?.ok && isAskBlock(read.block) ? read.block : undefined;
}

function isEcho(text: unknown, said: readonly string[]): boolean {
  const words = (some: string) => splitWords(some.toLowerCase()).join(' ');
  const own = words(asText(text));
  return own.length >= 4 && said.some((other) => words(other).includes(own));
}
