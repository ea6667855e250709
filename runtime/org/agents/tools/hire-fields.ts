import type { ReadOf } from '../../../../common/fields/fields.ts';
import { is } from '../../../../common/fields/is.ts';
import { effortField, filledText } from '../../../tools/tool-fields.ts';

export const hireFields = {
  name: is
    .text(60)
    .maybe()
    .about(
      'The name the hire goes by, as the person wants it: a first name ("Mara"), a role ("Firmenberater") or both; without it the hire gets a free first name.',
    ),
  template: is.text().maybe().about('A key from agents.templates.'),
  role: is.text(120).maybe().about('The job.'),
  instructions: is
    .text(8000)
    .maybe()
    .about(
      'Who the colleague is and for whom they work, a few lines under "## My role"; their first piece of work is a to-do of its own (tasks.add).',
    ),
  mode: is.text().maybe(),
  managerId: is.text().maybe().about("'' = the person."),
  spaceId: is.text().maybe().about("Default the template's or its manager's space; a private one only from inside it."),
  device: is
    .integer(1)
    .maybe()
    .about(
      "The number of its home PC, where its turns, terminal and screen work run; default this one. Whichever it is, the hire is at home on all of the person's own PCs.",
    ),
  model: filledText(200)
    .maybe()
    .about(
      'An id from models.list: the smallest model that does the hardest step of this work as well as the strongest would.',
    ),
  effort: effortField,
};

export type Hire = ReadOf<typeof hireFields>;

const undescribed = Object.entries(hireFields).map(([key, field]) => [key, field.schema({ description: undefined })]);

/** The same fields once more; their descriptions would only cost every call its tokens twice. */
export const teamField = is
  .list(is.record<typeof hireFields>(Object.fromEntries(undescribed)), 6)
  .schema({ minItems: 1 })
  .maybe()
  .about('A whole team: the same fields for each hire.');
