import { isHumanId } from '../../../../common/ids.ts';
import type { Wording } from '../../../../common/methods/task-fields.ts';
import { isMailSource } from '../../../../common/origin.ts';
import type { Task } from '../../../../common/records/task.ts';
import { checklistOf } from '../../../../common/tasks/steps.ts';
import { countOf, firstChars } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { visibleText } from '../../../../common/text/visible-text.ts';
import { confirmGiven } from '../../controls/layers/ask.ts';
import { authorName } from '../../data/organisation.ts';
import { teamOwner } from '../task-rules.ts';

/** Nobody reads more of it in a dialog. */
const maxShown = 4000;

/**
 * What somebody outside the company wants becomes the person's own order once they have read all of it. Gives the revision
 * that they read, or null when they changed their mind.
 */
export async function readBeforeGiving(task: Task, to: string): Promise<number | undefined | null> {
  const wisher = outsideWisher(task);
  if (!wisher || isHumanId(to)) return undefined;
  const name = to === teamOwner ? 'the team' : authorName(to);
  const text = wordsOf(task);
  const missing = text.length - maxShown;
  const rest = missing > 0 ? `\n[${countOf(missing, 'character')} more, which are not shown here]` : '';
  const isRead = await confirmGiven({
    title: `Give this to ${name}?`,
    given: `${firstChars(text, maxShown)}${rest}`,
    note: `This is what ${wisher} wants. Read to the end, it becomes your own order. Otherwise you are asked before anything is changed or sent for it.`,
    confirmLabel: 'Give',
  });
  if (isRead === undefined) return null;
  return isRead && missing <= 0 ? task.rev : undefined;
}

/** Nothing where all of it is the wish of people in the company. */
function outsideWisher({ ledger, waitingOn }: Task): string | undefined {
  const outside = [...(ledger.behind ?? []), ...(waitingOn?.behind ?? [])].filter((id) => !isHumanId(id));
  if (outside.length === 0) return undefined;
  return outside.every(isMailSource) ? 'the sender of a mail' : 'somebody outside the company';
}

function wordsOf({ title, notes, doneWhen, ledger }: Task): string {
  const words: Record<Wording, string | undefined> = {
    title,
    notes,
    doneWhen: doneWhen && `Done when: ${doneWhen}`,
  };
  const steps = checklistOf(ledger).map(({ text }) => `– ${text}`);
  return visibleText(presentTexts([...Object.values(words), steps.join('\n')]).join('\n\n'));
}
