import type { Line } from '../../../../data/lines/line.ts';
import { linesOf } from '../../../../data/lines/lines-store.ts';
import { useTask } from '../../../../data/tasks/use-task.ts';
import { isOutcomeSaid } from './outcome-said.ts';

/** What came of a finished task, unless the agent's words in its room say it. */
export function TaskOutcome({ line }: { line: Line }) {
  const summary = useTask(line.conversationId)?.result?.summary;
  const isNews = summary && !isOutcomeSaid(summary, linesOf(line.conversationId), line);
  return isNews ? <p class="outcome">{summary}</p> : null;
}
