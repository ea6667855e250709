import type { Line } from '../../../../data/lines/line.ts';
import { linesOf } from '../../../../data/lines/lines-store.ts';
import { useTask } from '../../../../data/tasks/use-task.ts';

/** What came of a finished task, unless the agent has written in its room: then those words say it. */
export function TaskOutcome({ line: { authorId, conversationId } }: { line: Line }) {
  const summary = useTask(conversationId)?.result?.summary;
  const saidSo = linesOf(conversationId).some((line) => line.authorId === authorId && line.kind === 'text');
  return summary && !saidSo ? <p class="outcome">{summary}</p> : null;
}
