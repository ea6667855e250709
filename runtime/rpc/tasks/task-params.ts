// The fields of a task as the methods take them, whoever calls.
import { dropUndefined } from '../../../common/columns.ts';
import {
  type Params,
  readId,
  readOptionalEnum,
  readOptionalId,
  readOptionalIdList,
  readOptionalNumber,
  readOptionalString,
  readOptionalStringList,
  readParams,
  readString,
  rejectOversizedParam,
  rejectParam,
  rejectUnknownParams,
} from '../../../common/fields/params.ts';
import { isDeeperThan } from '../../../common/json.ts';
import type { Task } from '../../../common/records/task.ts';
import { lastInstant } from '../../../common/schedules/schedule-spec.ts';
import { maxSteps } from '../../../common/tasks/steps.ts';
import { taskKinds } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';
import type { TaskPatch } from '../../tasks/work/changes/task-patch.ts';

export const maxTitle = 300;
export const maxTarget = 120;

const maxSort = 1e15;
const maxAnswerChars = 262_144;
/** Tasks are copied and compared recursively. */
const maxAnswerDepth = 200;

/** Each gives nothing for a field that is absent or null. */
export const taskField = {
  notes: (params: Params) => readOptionalString(params, 'notes', { max: 50_000, multiline: true, allowEmpty: true }),
  kind: (params: Params) => readOptionalEnum(params, 'kind', taskKinds),
  plan: (params: Params) => readOptionalStringList(params, 'plan', { maxItems: maxSteps, max: maxTitle }),
  at: (params: Params) => readTaskTime(params, 'at'),
  minutes: (params: Params) => readOptionalNumber(params, 'minutes', { min: 1, max: 1440 }),
  priority: (params: Params) => readOptionalNumber(params, 'priority', { min: 0, max: 2 }),
  doneWhen: (params: Params) => readOptionalString(params, 'doneWhen', { max: 2000, multiline: true }),
  dependsOn: (params: Params) => readOptionalIdList(params, 'dependsOn', 50),
  clientId: (params: Params) => readOptionalString(params, 'clientId', { max: 100 }),
};

/** What null means differs from key to key. */
const patchReaders: { [Key in keyof TaskPatch]?: (patch: Params) => TaskPatch[Key] } = {
  title: (patch) => readString(patch, 'title', { max: maxTitle }),
  notes: (patch) => taskField.notes(patch) ?? '',
  at: (patch) => taskField.at(patch) ?? null,
  minutes: (patch) => taskField.minutes(patch) ?? null,
  priority: (patch) => taskField.priority(patch) ?? 0,
  doneWhen: (patch) => taskField.doneWhen(patch) ?? null,
  dependsOn: (patch) => taskField.dependsOn(patch) ?? [],
  sort: (patch) => readOptionalNumber(patch, 'sort', { integer: false, min: -maxSort, max: maxSort }),
  plan: (patch) => taskField.plan(patch) ?? [],
  status: (patch) => readOptionalEnum(patch, 'status', ['open']),
  private: (patch) => patch.private === true,
  parentId: (patch) => readOptionalId(patch, 'parentId') ?? null,
  kind: taskField.kind,
};

export const patchKeys = Object.keys(patchReaders);

export function readTaskPatch(sent: unknown, allowedKeys: readonly string[] = patchKeys): TaskPatch {
  const patch = readParams(sent);
  rejectUnknownParams(patch, allowedKeys, 'patch');
  const present = Object.entries(patchReaders).filter(([key]) => key in patch);
  return dropUndefined(Object.fromEntries(present.map(([key, read]) => [key, read(patch)])));
}

/** Bounded, because whatever rings or shows a task turns its times into dates. */
export function readTaskTime(params: Params, key: string): number | undefined {
  return readOptionalNumber(params, key, { min: 0, max: lastInstant });
}

/** The answer to an ask: any JSON value of a bounded size. */
export function readAnswer({ answer }: Params): unknown {
  rejectOversizedParam('answer', answer, maxAnswerChars);
  if (isDeeperThan(answer, maxAnswerDepth)) rejectParam('answer', `JSON data at most ${maxAnswerDepth} levels deep`);
  return answer ?? undefined;
}

export function requireTask({ tasks }: Services, params: Params): Task {
  return tasks.require(readId(params));
}
