/** What the conversion reads of a task before its table is rebuilt. */
export interface OldTask {
  id: string;
  parent_id: string | null;
  title: string;
  notes: string;
  status: string;
  assignee_kind: string;
  done_when: string | null;
  result: string | null;
  due_at: number | null;
  estimate_min: number | null;
  window: string | null;
  prep: string | null;
  waiting_on: string | null;
}
