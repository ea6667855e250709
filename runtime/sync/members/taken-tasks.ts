import { toJson } from '../../../common/columns.ts';
import { asNumber, asObject, asText, type JsonObject } from '../../../common/json.ts';
import { changeable, taskPatchField } from '../../../common/methods/task-fields.ts';
import { chatOrigin } from '../../../common/origin.ts';
import type { Person } from '../../../common/records/person.ts';
import { columnsThat } from '../../../common/records/shared-columns.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { sourceChatId, type Task, type TaskStatus, taskFromRow } from '../../../common/records/task.ts';
import { changeToUndo } from '../../../common/tasks/changes.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';
import { colleagueTask } from '../../tasks/work/colleague-tasks.ts';
import { isInvolved } from '../../tasks/work/giving/give-rights.ts';
import { colleagueChatAccess } from '../../visibility/chat-access.ts';
import { originOf } from '../../visibility/company-chats.ts';
import { others, PartTimes, readPartTimes, type Times, timeOf } from '../parts/part-times.ts';
import { RowParts } from '../parts/row-parts.ts';
import { madeAt } from './linked-times.ts';
import { pick } from './record-for-member.ts';
import { stampAnew } from './stamp-anew.ts';

type Needs = Pick<Services, 'clock' | 'db' | 'numbers' | 'sync'>;

/**
 * On a member's PC: whether what is done with that task goes to the company with it. It does if the member holds the task. The
 * company keeps its changes, so here only one can be undone that it has not heard of yet.
 */
export function holdsChange(
  { tasks, clock }: Pick<Services, 'clock' | 'tasks'>,
  method: string,
  { id, patch, changeId }: JsonObject,
): boolean {
  const task = tasks.repo.get(asText(id));
  const fields = [...Object.values<string>({ ...changeable, ...columnsThat('tasks', { own: true }) }), 'status'];
  if (!isPersons(task)) return false;
  if (method === 'tasks.undo')
    return changeToUndo(task, clock.now(), { id: asText(changeId) || undefined }) !== undefined;
  return Object.keys(asObject(patch)).every((field) => fields.includes(field));
}

/** On a member's PC: whether what is done with the task is done at the company too, and told from there. */
export function isToldByCompany(services: Pick<Services, 'kv' | 'tasks'>, taskId: string): boolean {
  return originOf(services, 'tasks', taskId) !== undefined && isPersons(services.tasks.repo.get(taskId));
}

function isPersons(task: Task | undefined): task is Task {
  return task?.assigneeKind === 'human' && task.assigneeId === undefined;
}

const taskParts = RowParts.of('tasks');
const partOf = (column: string) => taskParts?.nameOf(column) ?? column;
/** They finish and reopen tasks, too. */
const changedByThem = [...Object.keys(changeable), 'status'];

/**
 * When the company has changed what the member may change, too. A task that is over for both, as it is `here`, ended as the
 * company says.
 */
export function timesOfChangeable({ times, status }: JsonObject, here: JsonObject): JsonObject {
  const isOver = [status, here.status].every((each) => isClosedStatus(each as TaskStatus));
  const columns = changedByThem.filter((column) => column !== 'status' || !isOver);
  return pick(asObject(times), columns.map(partOf));
}

/**
 * What the member changed later than the company did, and when that was. Nothing when an older version of the app sent it,
 * which doesn't say.
 */
export function changedLater(
  services: Needs,
  { id, s }: Pick<SyncUnitWire, 'id'> & { s: JsonObject },
): { state: JsonObject; times: Times } | undefined {
  const theirs = readPartTimes(s.times);
  if (!theirs) return undefined;
  const ours = new PartTimes(services, 'tasks').of(id, services.sync.records.units.get('tasks', id)?.at ?? 0);
  const columns = changedByThem.filter((column) => s[column] !== undefined);
  const later = columns.filter((column) => timeOf(theirs, partOf(column)) > timeOf(ours, partOf(column)));
  const times = Object.fromEntries(later.map((column) => [partOf(column), timeOf(theirs, partOf(column))]));
  const state = pick(s, [...later, ...(later.includes('status') ? ['result'] : [])]);
  return { state, times: { ...times, [others]: Math.max(0, ...Object.values(times)) } };
}

/**
 * What the company has not done as the member has it stands as it is, and from later on than theirs. Else both PCs would keep
 * their own, and tell each other for ever.
 */
export function insistOnRest(services: Needs, unit: SyncUnitWire, wanted: JsonObject, colleague: Person): void {
  const { k, id, s } = unit;
  const { records } = services.sync;
  const here = services.db.get('SELECT * FROM tasks WHERE id = ?', [id]);
  const theirs = readPartTimes(s?.times);
  if (!here || !theirs) return;
  const partTimes = new PartTimes(services, 'tasks');
  const { at = 0 } = records.units.get(k, id) ?? {};
  const times = partTimes.of(id, at);
  const refused = Object.keys(wanted).filter((column) => (here[column] ?? null) !== (wanted[column] ?? null));
  if (refused.length === 0) return;
  // Another PC of the company may have changed it since, and a later time here would undo that.
  const isTheirs = isInvolved(colleague.id, taskFromRow({ ...here, id }));
  for (const part of refused.map(partOf))
    if (isTheirs || part === partOf('status')) times[part] = Math.max(timeOf(times, part), timeOf(theirs, part) + 1);
  partTimes.note(id, times);
  // Their PC may have this version already, and kept what it had changed later.
  stampAnew(services, unit, at);
}

/** A task that the member made for themselves in a chat that they read. */
export function takenTask(
  services: Pick<Services, 'clock' | 'db' | 'kv' | 'numbers' | 'tasks' | 'devices'>,
  id: string,
  state: JsonObject,
  colleague: Person,
  deviceId: string,
): JsonObject | undefined {
  const given = taskFromRow({ ...state, id });
  const chatId = sourceChatId(given);
  const access = chatId ? colleagueChatAccess(services.db, colleague.id, chatId) : undefined;
  if (!access || given.assigneeKind !== 'human' || given.assigneeId !== undefined) return undefined;
  if (given.parentId) colleagueTask(services, colleague, given.parentId);

  const said: JsonObject = readPatch(state, changeable);
  const now = services.clock.now();
  const { source, label } = chatOrigin(access.chat.id, access.chat.title);
  return {
    id,
    kind: given.kind,
    ...Object.fromEntries(Object.entries(changeable).map(([column, field]) => [column, said[field]])),
    conversation_id: given.conversationId ?? null,
    parent_id: given.parentId ?? null,
    status: 'open',
    assignee_kind: 'human',
    assignee_id: colleague.id,
    created_by: colleague.id,
    ledger: toJson({ movedAt: now, behind: [colleague.id] }),
    source,
    source_label: label,
    sort: asNumber(state.sort) ?? 0,
    created_at: madeAt(services, deviceId, given.createdAt),
    updated_at: now,
  };
}

export function readPatch(state: JsonObject, columns: Record<string, string>) {
  const patch = Object.fromEntries(Object.entries(columns).map(([column, field]) => [field, state[column] ?? null]));
  return taskPatchField.read({ patch }, 'patch');
}
