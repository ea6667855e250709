// What agents write to tasks.add and tasks.update.

import type { ReadOf } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import { evidenceKinds } from '../../../common/records/task.ts';
import { maxSteps } from '../../../common/tasks/steps.ts';
import { closedStatuses, openStatuses } from '../../../common/tasks/task-state.ts';
import { textChanges } from '../../tools/text-changes.ts';
import { effortField, filledText } from '../../tools/tool-fields.ts';
import { plainArguments } from '../plain-fields.ts';
import { askField } from './read-ask.ts';

export const timeDescription =
  'An ISO time ("2026-11-16T07:00", this PC\'s zone without one), a date ("2026-11-16", 00:00 here), a duration ("PT2H"), "+3h" / "in 2d" or one time in words ("tomorrow 9:00", "Fr 15 Uhr"; "04:00" or "4pm", never "at 4"); "" clears it.';

const pointFields = {
  text: filledText(298),
  done: is.boolean.maybe(),
  for: is
    .text()
    .maybe()
    .about(
      'Hand it over to a colleague, "person" or a person by name or id; it becomes their own task, linked to this one.',
    ),
};

const changedPointFields = {
  ...pointFields,
  id: is.text(20).maybe().about('Its id as tasks.list shows it (p1 …). Without one, it is a new point.'),
  text: pointFields.text.maybe(),
  before: is.text(20).maybe().about('The id of the point that it comes before.'),
  gone: is.boolean.maybe().about('true: the point is no longer needed.'),
};

export type PlanPoint = Partial<ReadOf<typeof changedPointFields>>;
const changedPlan = is
  .list(is.record(changedPointFields), maxSteps)
  .maybe()
  .about(
    'Only the points that change, by their ids, and new ones: { id: "p2", done: true }. All others stay as they are.',
  );

/** What tasks.add and tasks.update take alike. */
const taskFields = {
  at: is
    .text()
    .maybe()
    .about(
      `When the person does it, as their own words or their assistant set it; work among agents starts now. ${timeDescription}`,
    ),
  minutes: is.integer(1, 1440).maybe().about('How long the person needs; their calendar shows it.'),
  waiting: is.text().maybe().about('What it waits on, in one line: a name or task id first when it waits on them.'),
  until: is
    .text()
    .maybe()
    .about(
      'When to follow up on the wait, written like `at`, but no calendar time. An outside wait defaults to tomorrow at 09:00 local.',
    ),
  plan: is
    .list(is.record(pointFields), maxSteps)
    .maybe()
    .about(
      'Ordered points. A point handed over with for becomes its own linked task and is checked by itself when that task is done.',
    ),
  ...plainArguments,
};

const afterField = is.list(is.text(), 20).maybe();

export const addFields = {
  title: filledText(300).about(
    "What is to be done, in the asker's words; with ask the question, one sentence that stands alone.",
  ),
  for: is
    .text()
    .maybe()
    .about(
      '"me" (default; with ask the person of this chat or task), "person", a colleague or a person by name or id, or "team" (the router picks whoever gets it done best now and answers why). A colleague owns it from then on, I hear how it ends; a task given to a colleague carries doneWhen.',
    ),
  quest: is
    .text()
    .maybe()
    .about(
      'The quest it goes into (a to-do\'s id means its quest), "none", or "new" (this item itself becomes the quest: its title is the goal, it holds no time, its to-dos follow with more tasks.add calls naming it). Default the quest this turn is about when it began in that quest\'s thread or from a note or wake on it; a line in a chat names none.',
    ),
  notes: is
    .text(20_000)
    .maybe()
    .about(
      'What is to be done now and what whoever takes it on cannot find without me; with ask: what it is about, what I do with the answer and what each option leads to.',
    ),
  ask: askField,
  after: afterField.about('The to-dos it comes after; it waits until the last of them ends.'),
  ...taskFields,
  doneWhen: is.text(2000).maybe().about('The outcome in one line; a task given to a colleague needs it.'),
  effort: effortField.about("The effort a colleague's work runs at from its first turn."),
  again: is
    .text()
    .maybe()
    .about(
      "Run again: a finished task's id. It comes back as a new task under title, with its notes, done-when, owner and checklist, every point unchecked and handed-over points with the same owners; other fields are not read then.",
    ),
};

export type AddArgs = ReadOf<typeof addFields>;

const evidenceField = is.record({
  label: filledText(),
  kind: is.oneOf(evidenceKinds).maybe(),
  ref: is.text().maybe(),
});

export const updateFields = {
  id: is.text().maybe().about('The quest or to-do; default the current one in my prompt.'),
  title: filledText(300).maybe(),
  notes: textChanges.maybe().about('Changes in its notes.'),
  doneWhen: is.text(2000).maybe(),
  for: is
    .text()
    .maybe()
    .about(
      'A new owner: "me", "person", a colleague or a person by name or id, or "team". They hear of it at once, I hear how it ends, and it leaves my quests; to a colleague only with doneWhen on the task.',
    ),
  effort: effortField.about("With for: the effort of the new owner's work from its first turn."),
  quest: is.text().maybe().about('The quest it moves into, or "none".'),
  after: afterField.about('To-dos that it comes after, too.'),
  notAfter: afterField.about('To-dos that it comes after no more.'),
  status: is.oneOf([...openStatuses, ...closedStatuses]).maybe(),
  ...taskFields,
  plan: changedPlan,
  result: is.text(4000).maybe().about('Done: what came out, in a few lines the person reads. Dropped: why.'),
  evidence: is.list(evidenceField, 30).maybe().about('What shows the result.'),
  alsoHandled: is
    .list(is.text(300), 20)
    .maybe()
    .about('Done or dropped: side work and fixes done on the way, one line each.'),
  quiet: is.boolean.maybe().about('Done or dropped: closed without a notice to anyone.'),
};

export type UpdateArgs = ReadOf<typeof updateFields>;
