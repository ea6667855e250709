import type { ReadOf } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import { effortField, filledText } from '../../tools/tool-fields.ts';
import { askField } from './read-ask.ts';
import { afterField, taskFields } from './task-fields.ts';

export const addFields = {
  title: filledText(300).about(
    "What is to be done, in the asker's words; with ask the question, one sentence that stands alone.",
  ),
  for: is
    .text()
    .maybe()
    .about(
      '"me" (default; with ask the person of this chat), "person", a colleague or a person by name or id, or "team" (the router picks whoever gets it done best now and answers why). A colleague owns it from then on, I hear how it ends; a task given to a colleague carries doneWhen.',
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
