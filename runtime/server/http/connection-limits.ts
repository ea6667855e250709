import type { CallerScope } from '../../../common/rpc.ts';

type Seat = 'owner' | 'colleague' | 'outsider';

/** How many connections of one transport are open at most: nobody takes the places of the owner's own pages. */
export type ConnectionLimits = Record<Seat, { each: number; all: number }>;

export function hasRoomForConnection(
  asker: CallerScope,
  open: readonly CallerScope[],
  most: ConnectionLimits,
): boolean {
  const [seat, who] = seatOf(asker);
  const alike = open.map(seatOf).filter(([other]) => other === seat);
  return alike.length < most[seat].all && alike.filter(([, other]) => other === who).length < most[seat].each;
}

function seatOf(scope: CallerScope): [Seat, who: string] {
  if (scope.kind === 'person') return ['colleague', scope.personId];
  return scope.kind === 'external' ? ['outsider', scope.memberId] : ['owner', ''];
}
