import type { Task } from '../../../../common/records/task.ts';
import { cutText, oneLine } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { namesOfColleagues } from '../../../visibility/colleague-turn.ts';

/** The result of a task, for agents. What others wrote there is quoted, or some of it would pass for the news itself. */
export function resultText(services: Services, { result }: Task, max: number): string {
  const { summary = '', behind = [] } = result ?? {};
  if (behind.length === 0) return cutText(summary, max);
  const quote = cutText(oneLine(summary).replaceAll('"', "'"), max);
  return `"${quote}" (words of ${namesOfColleagues(services, behind)})`;
}
