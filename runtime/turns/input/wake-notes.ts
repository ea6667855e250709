import type { Wake } from '../../tasks/wakes/wake.ts';
import { dueReminders, isReminder } from '../dispatch/reminders-first.ts';

const comesFirst = 'This comes first: I see to it, and say what there is to say, before I go on with anything else.';

/** What woke the agent, each note once. A reminder for the chat in which the agent works does not wait for that work. */
export function wakeNotes(wakes: readonly Wake[]): string[] {
  const others = wakes.filter((wake) => !isReminder(wake));
  const reminders = notesOf(dueReminders(wakes));
  return [...reminders, ...(reminders.length > 0 && others.length > 0 ? [comesFirst] : []), ...notesOf(others)];
}

function notesOf(wakes: readonly Wake[]): string[] {
  return [...new Set(wakes.flatMap(({ note }) => note ?? []))];
}
