// What the person says to a model on this PC or in its network, picked for these words, is for no hosted model. Such turns
// have a context of their own, and `TurnReader` leaves them out of what others are told.
import type { Run } from '../../common/records/run.ts';

/** What it was told is for no model elsewhere: its own was pinned or picked at home. Of older turns only the bond was noted. */
export function isHomeTurn(run: Pick<Run, 'route'> | undefined): boolean {
  const { home, apart, bound } = run?.route ?? {};
  return home === true || apart === true || bound === 'nearby';
}

/** The model that the person picked for the words of this turn alone, because it is at home. */
export function pickedHome(run: Run | undefined): string | undefined {
  return run?.route?.apart === true ? run.model : undefined;
}

export function isNearbyTurn(run: Run | undefined): boolean {
  return run?.route?.apart === true;
}
