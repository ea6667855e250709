import { refuseNotBuilt } from '../../not-built.ts';
import type { SqlValue } from '../../storage/database.ts';

/** A condition over `tasks t`, with its `?` parameters, that holds for the tasks a colleague may read. */
export function readableTasksFilter(_personId: string): { sql: string; params: SqlValue[] } {
  return refuseNotBuilt('readableTasksFilter');
}
