import type { ReadOf } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import { closedStatuses, openStatuses } from '../../../common/tasks/task-state.ts';
import { textChanges } from '../../tools/text-changes.ts';
import { effortField, filledText } from '../../tools/tool-fields.ts';
import { afterField, changedPlan, taskFields } from './task-fields.ts';

const evidenceField = is.record({
  kind: is.oneOf(['file', 'link', 'tool', 'check', 'note', 'screenshot']),
  label: filledText(),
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
