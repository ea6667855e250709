import type { Line } from '../../../../data/lines/line.ts';
import { linesOf } from '../../../../data/lines/lines-store.ts';
import { useTask } from '../../../../data/tasks/use-task.ts';

/** What came of a finished task, unless the agent wrote in its room as it finished it: then those words say it. */
export function TaskOutcome({ line: { authorId, conversationId } }: { line: Line }) {
  const { summary, runId } = useTask(conversationId)?.result ?? {};
  const isClosingText = (line: Line) =>
    line.authorId === authorId && line.kind === 'text' && (!runId || line.runId === runId);
  return summary && !linesOf(conversationId).some(isClosingText) ? <p class="outcome">{summary}</p> : null;
}
