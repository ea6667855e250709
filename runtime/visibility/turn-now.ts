import { AsyncLocalStorage } from 'node:async_hooks';

const steps = new AsyncLocalStorage<{ people: () => readonly string[] }>();

/** Runs a step of a turn, so that what it begins (wakes, tasks, reminders) is for the same colleagues. */
export async function inTurnFor<T>(people: () => readonly string[], work: () => T | Promise<T>): Promise<T> {
  const step = { people };
  try {
    return await steps.run(step, work);
  } finally {
    // Timers armed by the step inherit its context, and serve others too.
    step.people = () => [];
  }
}

/** The colleagues for whom the turn works that takes this step. Nobody outside a turn. */
export function colleaguesNow(): readonly string[] {
  return steps.getStore()?.people() ?? [];
}
