import type { AskBlock } from '../../../../common/blocks/block.ts';
import { isAskBlock } from '../../../../common/blocks/catalog/block-catalog.ts';
import { normalizeBlock } from '../../../../common/blocks/normalize/normalize-block.ts';
import { asText } from '../../../../common/json.ts';
import type { Task } from '../../../../common/records/task.ts';
import { splitWords } from '../../../../common/text/fold-text.ts';

const wording = ['title', 'question', 'action', 'instructions', 'why'];

/** A to-do's widget as an ask, without the words that already stand above it. */
export function todoBlock(task: Task, said: readonly string[]): AskBlock | undefined {
  const ask = askOf(task);
  if (!ask) return undefined;
  const echoes = Object.entries(ask).filter(([key, text]) => wording.includes(key) && isEcho(text, said));
  const block: AskBlock = { ...ask, ...Object.fromEntries(echoes.map(([key]) => [key, ''])) };
  // A snooze moves the to-do's time, not the one that its widget was written with.
  return block.type === 'timer' && task.at ? { ...block, at: new Date(task.at).toISOString() } : block;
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
