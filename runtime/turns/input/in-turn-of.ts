import type { Services } from '../../services.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { inTurnFor } from '../../visibility/turn-now.ts';
import { pickedHome } from '../../visibility/words-nearby.ts';
import { answeredIn } from './answered-line.ts';

/** Runs a step of a turn, be it a tool or a call by `ot`: what it begins is for the same people, follows the same answers, and stays as near. */
export function inTurnOf<T>(services: Pick<Services, 'runs'>, runId: string, work: () => T | Promise<T>): Promise<T> {
  return inTurnFor(
    () => colleaguesBehind(services, runId),
    work,
    () => answeredIn(services, runId),
    () => pickedHome(services.runs.get(runId)),
  );
}
