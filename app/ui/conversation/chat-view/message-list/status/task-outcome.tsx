import type { Line } from '../../../../data/lines/line.ts';
import { linesOf } from '../../../../data/lines/lines-store.ts';
import { useTask } from '../../../../data/tasks/use-task.ts';

/**
 * What came of a finished task, unless the agent wrote in its room as it finished it: then those words say it. Shorter
 * ones only point at it.
 */
export function TaskOutcome({ line: { authorId, conversationId } }: { line: Line }) {
  const { summary = '', runId } = useTask(conversationId)?.result ?? {};
  const saysIt = (line: Line) =>
    line.authorId === authorId &&
    line.kind === 'text' &&
    (!runId || line.runId === runId) &&
    line.body.length >= summary.length;
  return summary && !linesOf(conversationId).some(saysIt) ? <p class="outcome">{summary}</p> : null;
}
