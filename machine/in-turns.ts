import { nextRound } from './next-round.ts';

const sliceMs = 10;

/** Long work, as on a stranger's text: at each `yield` it can be held, so that everything else in the runtime goes on. */
export type Turns<Result> = Generator<void, Result>;

/** `isFirst`: a person waits for it. */
export async function inTurns<Result>(work: Turns<Result>, isFirst = false): Promise<Result> {
  for (let since = performance.now(); ; ) {
    const step = work.next();
    if (step.done) return step.value;
    if (performance.now() - since < sliceMs) continue;
    await nextRound(isFirst);
    since = performance.now();
  }
}

/** Runs the work to its end at once, for a text that is known to be short. */
export function atOnce<Result>(work: Turns<Result>): Result {
  for (;;) {
    const step = work.next();
    if (step.done) return step.value;
  }
}
