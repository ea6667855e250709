import { orNull } from '../../../common/columns.ts';
import { type Task, taskForm } from '../../../common/records/task.ts';
import type { SqlValue } from '../../storage/database.ts';

type Columns = Record<string, SqlValue>;

/** A save leaves these as the task was made with them. */
const lasting = ['id', 'conversation_id', 'created_by', 'created_at'];

/** What a save writes, and what it fills but never clears: null keeps what is stored. */
export function savedColumns(task: Task): { changing: Columns; filling: Columns } {
  const { files, space_id, ...kept } = taskForm.store(task);
  const changing = Object.fromEntries(Object.entries(kept).filter(([column]) => !lasting.includes(column)));
  return { changing, filling: { files: task.files?.length ? files : null, space_id, ...originColumns(task) } };
}

export function allColumns(task: Task, clientId: string | undefined): Columns {
  return { ...taskForm.store(task), ...originColumns(task), client_id: orNull(clientId) };
}

function originColumns({ origin }: Task): Columns {
  return origin?.source ? { source: origin.source, source_label: origin.label } : { source: null, source_label: null };
}
