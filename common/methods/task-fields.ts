import { maxWordingChars } from '../blocks/answers/ask-wording.ts';
import { dropUndefined, intToBool } from '../columns.ts';
import type { Field } from '../fields/field.ts';
import type { Fields, ReadOf, SentOf } from '../fields/fields.ts';
import { is, readRecord } from '../fields/is.ts';
import { readParams, rejectOversizedParam } from '../fields/params.ts';
import { columnsThat } from '../records/shared-columns.ts';
import type { Task } from '../records/task.ts';
import { maxSteps } from '../tasks/steps.ts';
import { taskKinds } from '../tasks/task-state.ts';
import { maxTaskTitle } from '../written-limits.ts';
import { instantField } from './instant-field.ts';

const maxSort = 1e15;
const maxAnswerChars = 262_144;

/** The fields of a task as the methods take them, whoever calls. */
export const taskField = {
  title: is.text(maxTaskTitle).words(),
  /** "me", "team", an agent or a colleague. */
  target: is.text(120),
  /** Bounded, because whatever rings or shows a task turns its times into dates. */
  time: instantField.maybe(),
  notes: is.words(50_000, { allowEmpty: true }).maybe(),
  kind: is.oneOf(taskKinds).maybe(),
  plan: is.texts(maxSteps, maxTaskTitle).maybe().words(),
  minutes: is.integer(1, 1440).maybe(),
  priority: is.integer(0, 2).maybe(),
  doneWhen: is.words(2000).maybe(),
  /** For a column that is `maybeTrue`: no takes the yes away. A member's PC sends what is stored, which is 1. */
  mark: is.anything<boolean | null>().map((value) => intToBool(value) || null),
  dependsOn: is.ids(50).schema({ items: is.id.shape.keywords }).maybe(),
  clientId: is.text(100).maybe(),
  /** The person pasted some of the words, which may be somebody else's. */
  pasted: is.boolean.maybe(),
  /** How often a repeating to-do was done when the person pressed. By then it may have been done once more elsewhere. */
  doneCount: is.integer(0).maybe(),
  /** When the task had last moved, as the person saw it (`lastMoved`). Said of a press that has waited for a link. */
  movedAt: is.integer(0).maybe(),
  /** What the question said that was answered, as `askWording` has it. Older pages don't say. */
  wording: is.text(maxWordingChars).maybe(),
  /** The answer to an ask: any JSON value of a bounded size. */
  answer: is.anything().map((answer): unknown => {
    rejectOversizedParam('answer', answer, maxAnswerChars);
    return answer ?? undefined;
  }),
};

/** What colleagues may change in a task of theirs, and so everybody who has it: column by column, with the field's name. */
export const changeable = columnsThat('tasks', { member: 'change' });
export type Changeable = (typeof changeable)[keyof typeof changeable];

/** All but the texts and when it is done, which have rules of their own. What agents write and read of them: `plain-fields.ts`. */
export type PlainField = Exclude<Changeable, 'title' | 'notes' | 'doneWhen' | 'at' | 'minutes'>;

/** Free text, and no choice of words. */
export type Wording = { [Name in Changeable]: string extends NonNullable<Task[Name]> ? Name : never }[Changeable];

/** Those that hold somebody's words: agents read them masked, and whoever writes them is remembered. */
export const wordings = Object.keys({ title: 0, notes: 0, doneWhen: 0 } satisfies Record<Wording, 0>) as Wording[];

/**
 * Whether a number that a task may lack says when it is done, or for how long: such follow the person's zone, and are gone when
 * it runs again. A new one is added here, with true or false.
 */
interface SaysWhen {
  at: true;
  minutes: true;
}
type MaybeNumber = {
  [Name in Changeable]: [undefined, Task[Name]] extends [Task[Name], number | undefined] ? Name : never;
}[Changeable];
/** Whatever moves or clears these is asked for a new one. */
export type Timing = { [Name in MaybeNumber as SaysWhen[Name] extends true ? Name : never]: Task[Name] };

/** What a new task may be made with. */
export const newTaskFields = {
  title: taskField.title,
  notes: taskField.notes,
  at: taskField.time,
  minutes: taskField.minutes,
  priority: taskField.priority,
  doneWhen: taskField.doneWhen,
} satisfies Fields & Record<Changeable, unknown>;

type Clearable<F extends Fields> = {
  [Name in keyof F]: F[Name] extends Field<infer Read, infer Sent> ? Field<NonNullable<Read> | null, Sent> : never;
};

function clearable<F extends Fields>(fields: F): Clearable<F> {
  const entries = Object.entries(fields).map(([name, field]) => [name, field.map((value) => value ?? null)]);
  return Object.fromEntries(entries) as Clearable<F>;
}

/** What null means differs from key to key: most of it goes. */
const patchFields = {
  ...clearable(newTaskFields),
  title: taskField.title.unlisted(),
  notes: taskField.notes.map((notes) => notes ?? ''),
  priority: taskField.priority.map((priority) => priority ?? 0),
  dependsOn: taskField.dependsOn.map((ids) => ids ?? []),
  sort: is.number(-maxSort, maxSort).maybe(),
  plan: taskField.plan.map((plan) => plan ?? []),
  tick: is.record({ id: is.text(80), text: is.text(maxTaskTitle), done: is.boolean }).maybe(),
  status: is.oneOf(['open']).maybe(),
  private: taskField.mark,
  parentId: is.id.maybe().map((id) => id ?? null),
  kind: taskField.kind,
};

const patchNames = Object.keys(patchFields);
const shared: readonly string[] = Object.values({ ...changeable, ...columnsThat('tasks', { member: 'ask' }) });

/** Of a patch, what a colleague may send. They may let a finished task go on, too. */
export const colleaguesPatch = patchNames.filter(
  (name) => shared.includes(name) || ['plan', 'tick', 'status'].includes(name),
);

export const taskPatchField = is
  .anything<Partial<SentOf<typeof patchFields>>>()
  .map((sent): Partial<ReadOf<typeof patchFields>> => dropUndefined(readRecord(patchFields, readParams(sent), 'patch')))
  .words()
  .about(`An object with any of ${patchNames.join(', ')}.`);
