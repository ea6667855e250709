import { readDecline } from '../../../common/blocks/answers/decline.ts';
import { jsonObject } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { changeable } from '../../../common/methods/task-fields.ts';
import type { Person } from '../../../common/records/person.ts';
import type { Task, TaskStatus } from '../../../common/records/task.ts';
import { appAnchor } from '../../../common/tasks/app-anchor.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { saveBlockFiles } from '../../org/chats/files/block-files.ts';
import type { Services } from '../../services.ts';
import { finishAsColleague, updateAsColleague } from '../../tasks/work/colleague-tasks.ts';
import { tellDoneBefore } from '../../tasks/work/giving/owner-change.ts';
import { NotHereYet } from '../kinds/sync-kind.ts';
import { hasHeardCompany } from './company-first.ts';
import { filesOfResult } from './proven-files.ts';
import { readPatch } from './taken-tasks.ts';

export type TakeChangeNeeds = Pick<
  Services,
  | 'clock'
  | 'db'
  | 'kv'
  | 'bus'
  | 'settings'
  | 'numbers'
  | 'agents'
  | 'wakes'
  | 'notifications'
  | 'chats'
  | 'tasks'
  | 'devices'
  | 'people'
>;

/**
 * What the member changed on their PC is done here as they would do it on the page, and refused where the page would
 * refuse it. `given` is the status that their device last got, where it doesn't say when it changed what: another one is their
 * doing.
 */
export function changeTask(
  services: TakeChangeNeeds,
  id: string,
  state: JsonObject,
  colleague: Person,
  given: unknown,
): void {
  const task = services.tasks.require(id);
  const changed = Object.entries(changeable).filter(
    ([column, field]) => state[column] !== undefined && (state[column] ?? undefined) !== task[field],
  );
  // Who has done the task is heard, though they may call it nothing else any more.
  if (changed.length > 0)
    unlessRefused(() => updateAsColleague(services, colleague, id, readPatch(state, Object.fromEntries(changed))));
  moveTask(services, task, state, colleague, given);
}

/**
 * They have ended a task that they never had, as far as this PC knows. Another PC of the company may have given it to them, and
 * has yet to tell.
 */
export function awaitHolder(
  services: Pick<Services, 'db' | 'numbers' | 'sync' | 'tasks'>,
  id: string,
  { status }: JsonObject,
  colleague: Person,
): void {
  const task = services.tasks.require(id);
  if (!isClosedStatus(status as TaskStatus) || isClosedStatus(task.status)) return;
  if (task.assigneeId === colleague.id || hadIt(task, colleague.id) || hasHeardCompany(services)) return;
  throw new NotHereYet('who has had it is not known here yet', 'tasks', id);
}

function moveTask(services: TakeChangeNeeds, task: Task, state: JsonObject, colleague: Person, given: unknown): void {
  const { id, status: now, widget, assigneeId } = task;
  const { status } = state;
  if (status === undefined || status === now || status === (given ?? now)) return;
  if (status === 'open') {
    updateAsColleague(services, colleague, id, { status });
    return;
  }
  if (status !== 'done' && status !== 'dropped') return;
  const { summary, answer } = asObject(jsonObject(state.result));
  const said = asText(summary).trim() || (status === 'done' ? 'Done' : 'Dropped');
  if (isClosedStatus(now)) return;
  const decline = status === 'dropped' ? readDecline(answer) : undefined;
  if (decline && assigneeId === colleague.id) {
    services.tasks.answer({ taskId: id, answer: decline, by: colleague.id, decline: true });
    return;
  }
  if (status === 'done' && assigneeId !== colleague.id && hadIt(task, colleague.id)) {
    tellDoneBefore(services, task, colleague.id, said === 'Done' ? undefined : said);
    return;
  }
  handBackFiles(services, widget, filesOfResult(state));
  finishAsColleague(services, colleague, id, { status, answer, summary: said, plainDone: { done: true } });
}

/** Their PC may have heard late that somebody else has it, or after they had done it. */
function hadIt({ ledger: { had = [], changes = [] } }: Task, personId: string): boolean {
  // A PC of a version before 0.3.52 notes only the last changes of a day.
  const wasTheirs = changes.some(({ kind, before }) => kind === 'give' && before.assigneeId === personId);
  return wasTheirs || had.includes(personId);
}

/** A mini-app's answer takes the files along that were handed back to it, which happened on the member's PC. */
function handBackFiles(
  services: Pick<Services, 'clock' | 'kv'>,
  widget: JsonObject | undefined,
  files: { id: string }[],
): void {
  const app = appAnchor(widget);
  const ids = files.map(({ id }) => id);
  if (app && ids.length > 0) saveBlockFiles(services, app.messageId, app.index, { ids, bytes: 0 });
}

/** Where the page refuses, the record is left alone. */
export function unlessRefused<Result>(step: () => Result): Result | undefined {
  try {
    return step();
  } catch (error) {
    if (error instanceof OstrelError) return undefined;
    throw error;
  }
}
