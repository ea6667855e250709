import { closedStatuses, openStatuses } from '../../common/tasks/task-state.ts';

// For "status IN …" in queries of tasks.

export const anyOpen = listOf(openStatuses);
export const anyClosed = listOf(closedStatuses);

function listOf(words: readonly string[]): string {
  return `('${words.join("', '")}')`;
}
