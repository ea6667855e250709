import { AsyncLocalStorage } from 'node:async_hooks';
import { isScript } from '../../common/rpc.ts';
import { callerScopeNow } from './caller.ts';
import { scriptId } from './colleague-ids.ts';

type Ids = () => readonly string[];

interface Step {
  people: Ids;
  answers: Ids;
  home(): string | undefined;
}

const steps = new AsyncLocalStorage<Step>();
const none: Ids = () => [];
const nowhere = () => undefined;

/** Runs a step of a turn, so that what it begins (wakes, tasks, reminders) is for the same colleagues. */
export async function inTurnFor<T>(
  people: Ids,
  work: () => T | Promise<T>,
  answers = none,
  home: Step['home'] = nowhere,
): Promise<T> {
  const step: Step = { people, answers, home };
  try {
    return await steps.run(step, work);
  } finally {
    // Timers armed by the step inherit its context, and serve others too.
    step.people = step.answers = none;
    step.home = nowhere;
  }
}

/** Runs a step at a turn's end that goes on with other work than the turn's, and says itself for whom. */
export function besideTurn<T>(step: () => T): T {
  return steps.run({ people: none, answers: none, home: nowhere }, step);
}

/** The lines of turns for others that the owner answered, and the turn that takes this step goes on with. */
export function answersNow(): readonly string[] {
  return steps.getStore()?.answers() ?? [];
}

/** The model at home that the person picked for the words which the turn that takes this step follows. */
export function homeNow(): string | undefined {
  return steps.getStore()?.home();
}

/** For whom the turn works that takes this step, or who makes this call. Nobody when that is the owner. */
export function colleaguesNow(): readonly string[] {
  const step = steps.getStore();
  if (step) return step.people();
  const scope = callerScopeNow();
  switch (scope?.kind) {
    case 'person':
      return [scope.personId];
    case 'external':
      return [scope.memberId];
    case 'owner':
    case 'device':
      return isScript(scope) ? [scriptId] : [];
    case undefined:
      return [];
  }
}
