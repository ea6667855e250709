import type { ReadOf } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import { maxSteps } from '../../../common/tasks/steps.ts';
import { filledText } from '../../tools/tool-fields.ts';

export const timeDescription =
  'An ISO time ("2026-11-16T07:00", this PC\'s zone without one), a date ("2026-11-16", 00:00 here), a duration ("PT2H"), "+3h" / "in 2d" or one time in words ("tomorrow 9:00", "Fr 15 Uhr"; "04:00" or "4pm", never "at 4"); "" clears it.';

const priorities = ['normal', 'high', 'urgent'] as const;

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
export const changedPlan = is
  .list(is.record(changedPointFields), maxSteps)
  .maybe()
  .about(
    'Only the points that change, by their ids, and new ones: { id: "p2", done: true }. All others stay as they are.',
  );

/** What tasks.add and tasks.update take alike. */
export const taskFields = {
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
  priority: is.oneOf(priorities).maybe().about('How urgent it is for whoever does it.'),
};

export const afterField = is.list(is.text(), 20).maybe();

export function priorityNumber(word: (typeof priorities)[number] | undefined): number | undefined {
  return word && priorities.indexOf(word);
}
