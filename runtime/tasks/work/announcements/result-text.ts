import type { Task } from '../../../../common/records/task.ts';
import { firstChars, oneLine } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { namesOfColleagues } from '../../../visibility/colleague-turn.ts';

/** The result of a task, for agents. What others wrote there is quoted, or some of it would pass for the news itself. */
export function resultText(services: Services, { id, result }: Task, max = Number.POSITIVE_INFINITY): string {
  const { summary = '', behind = [] } = result ?? {};
  const said = behind.length > 0 ? oneLine(summary).replaceAll('"', "'") : summary;
  const shown = firstChars(said, max);
  const left = said.length - shown.length;
  const quoted = behind.length > 0 ? `"${shown}" (words of ${namesOfColleagues(services, behind)})` : shown;
  return left > 0 ? `${quoted} [… ${left} more characters: tasks.list {"id":"${id}"} shows all]` : quoted;
}
