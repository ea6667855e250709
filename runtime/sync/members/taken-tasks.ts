import { readDecline } from '../../../common/blocks/answers/decline.ts';
import { jsonObject, toJson } from '../../../common/columns.ts';
import { asNumber, asObject, asText, type JsonObject } from '../../../common/json.ts';
import { taskPatchField } from '../../../common/methods/task-fields.ts';
import { chatOrigin, originChatId } from '../../../common/origin.ts';
import type { Person } from '../../../common/records/person.ts';
import { columnsThat } from '../../../common/records/shared-columns.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { type Task, taskFromRow } from '../../../common/records/task.ts';
import { appAnchor } from '../../../common/tasks/app-anchor.ts';
import { changeToUndo } from '../../../common/tasks/changes.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { saveBlockFiles } from '../../org/chats/files/block-files.ts';
import type { Services } from '../../services.ts';
import { personChatAccess } from '../../visibility/chat-access.ts';
import { finishAsPerson, personTask, updateAsPerson } from '../../visibility/person-tasks.ts';
import { PartTimes, readTimes, timeOf } from '../parts/part-times.ts';
import { RowParts } from '../parts/row-parts.ts';
import { originOf } from './company-chats.ts';
import { filesOfResult } from './proven-files.ts';
import { pick } from './record-for-member.ts';

/** The columns whose changes a member's PC hands over, and what the page calls them. */
export const changeable = columnsThat('tasks', { member: 'change' });

/**
 * On a member's PC: whether what is done with that task goes to the company with it. It does if the member holds the task. The
 * company keeps its changes, so here only one can be undone that it has not heard of yet.
 */
export function holdsChange({ tasks, clock }: Services, method: string, { id, patch, changeId }: JsonObject): boolean {
  const task = tasks.repo.get(asText(id));
  const fields = [...Object.values<string>({ ...changeable, ...columnsThat('tasks', { own: true }) }), 'status'];
  if (!isForPerson(task)) return false;
  if (method === 'tasks.undo')
    return changeToUndo(task, clock.now(), { id: asText(changeId) || undefined }) !== undefined;
  return Object.keys(asObject(patch)).every((field) => fields.includes(field));
}

/** On a member's PC: whether what is done with the task is done at the company too, and told from there. */
export function isToldByCompany(services: Services, taskId: string): boolean {
  return originOf(services, 'tasks', taskId) !== undefined && isForPerson(services.tasks.repo.get(taskId));
}

function isForPerson(task: Task | undefined): task is Task {
  return task?.assigneeKind === 'human' && task.assigneeId === undefined;
}

const taskParts = RowParts.of('tasks');
const partOf = (column: string) => taskParts?.nameOf(column) ?? column;
/** They finish and reopen tasks, too. */
const changedByThem = [...Object.keys(changeable), 'status'];

/** When the company has changed what the member may change, too. */
export function timesOfChangeable({ times }: JsonObject): JsonObject {
  return pick(asObject(times), changedByThem.map(partOf));
}

/**
 * What the member changed later than the company did, and when that was. Nothing when an older version of the app sent it,
 * which doesn't say.
 */
export function changedLater(
  services: Services,
  { id, s }: Pick<SyncUnitWire, 'id'> & { s: JsonObject },
): { state: JsonObject; at: number } | undefined {
  const theirs = readTimes(s.times);
  if (!theirs) return undefined;
  const ours = new PartTimes(services, 'tasks').of(id, services.sync.records.units.get('tasks', id)?.at ?? 0);
  const columns = changedByThem.filter((column) => s[column] !== undefined);
  const later = columns.filter((column) => timeOf(theirs, partOf(column)) > timeOf(ours, partOf(column)));
  const at = Math.max(0, ...later.map((column) => timeOf(theirs, partOf(column))));
  return { state: pick(s, [...later, ...(later.includes('status') ? ['result'] : [])]), at };
}

/**
 * What the company has not done as the member has it stands as it is, and from later on than theirs. Else both PCs would keep
 * their own, and tell each other for ever.
 */
export function insistOnRest(services: Services, { id, s }: SyncUnitWire, wanted: JsonObject): void {
  const { records } = services.sync;
  const here = services.db.get('SELECT * FROM tasks WHERE id = ?', [id]);
  const theirs = readTimes(s?.times);
  if (!here || !theirs) return;
  const partTimes = new PartTimes(services, 'tasks');
  const times = partTimes.of(id, records.units.get('tasks', id)?.at ?? 0);
  for (const column of Object.keys(wanted)) {
    const part = partOf(column);
    if ((here[column] ?? null) !== (wanted[column] ?? null))
      times[part] = Math.max(timeOf(times, part), timeOf(theirs, part) + 1);
  }
  partTimes.note(id, times);
}

/** A task that the member made for themselves in a chat that they read. */
export function takenTask(services: Services, id: string, state: JsonObject, person: Person): JsonObject | undefined {
  const given = taskFromRow({ ...state, id });
  const chatId = given.conversationId ?? originChatId(given.origin);
  const access = chatId ? personChatAccess(services.db, person.id, chatId) : undefined;
  if (!access || given.assigneeKind !== 'human' || given.assigneeId !== undefined) return undefined;
  if (given.parentId) personTask(services, person, given.parentId);

  const { title, notes, at, minutes, priority, doneWhen } = readPatch(state, changeable);
  const now = services.clock.now();
  const { source, label } = chatOrigin(access.chat.id, access.chat.title);
  return {
    id,
    kind: given.kind,
    title,
    notes: notes ?? '',
    at,
    minutes,
    priority: priority ?? 0,
    done_when: doneWhen,
    conversation_id: given.conversationId ?? null,
    parent_id: given.parentId ?? null,
    status: 'open',
    assignee_kind: 'human',
    assignee_id: person.id,
    created_by: person.id,
    ledger: toJson({ movedAt: now, behind: [person.id] }),
    source,
    source_label: label,
    sort: asNumber(state.sort) ?? 0,
    created_at: Math.min(given.createdAt, now),
    updated_at: now,
  };
}

/**
 * What the member changed on their PC is done here as they would do it on the page, and refused where the page would
 * refuse it. `given` is the status that their device last got: another one is their doing.
 */
export function changeTask(services: Services, id: string, state: JsonObject, person: Person, given: unknown): void {
  const task = services.tasks.require(id);
  const changed = Object.entries(changeable).filter(
    ([column, field]) => state[column] !== undefined && (state[column] ?? undefined) !== task[field],
  );
  if (changed.length > 0) updateAsPerson(services, person, id, readPatch(state, Object.fromEntries(changed)));
  moveTask(services, task, state, person, given);
}

function moveTask(
  services: Services,
  { id, status: now, widget, assigneeId }: Task,
  state: JsonObject,
  person: Person,
  given: unknown,
): void {
  const { status } = state;
  if (status === undefined || status === now || status === (given ?? now)) return;
  if (status === 'open') return void updateAsPerson(services, person, id, { status });
  if (status !== 'done' && status !== 'dropped') return;
  const { summary, answer } = asObject(jsonObject(state.result));
  const said = asText(summary).trim() || (status === 'done' ? 'Done' : 'Dropped');
  if (isClosedStatus(now)) return;
  const decline = status === 'dropped' ? readDecline(answer) : undefined;
  if (decline && assigneeId === person.id) {
    services.tasks.answer({ taskId: id, answer: decline, by: person.id, decline: true });
    return;
  }
  handBackFiles(services, widget, filesOfResult(state));
  finishAsPerson(services, person, id, { status, answer, summary: said, plainDone: { done: true } });
}

/** A mini-app's answer takes the files along that were handed back to it, which happened on the member's PC. */
function handBackFiles(services: Services, widget: JsonObject | undefined, files: { id: string }[]): void {
  const app = appAnchor(widget);
  const ids = files.map(({ id }) => id);
  if (app && ids.length > 0) saveBlockFiles(services, app.messageId, app.index, { ids, bytes: 0 });
}

function readPatch(state: JsonObject, columns: Record<string, string>) {
  const patch = Object.fromEntries(Object.entries(columns).map(([column, field]) => [field, state[column] ?? null]));
  return taskPatchField.read({ patch }, 'patch');
}
