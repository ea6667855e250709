import type { CallerScope } from '../../../common/rpc.ts';

type Asker = 'owner' | 'colleague' | 'outsider';

/** How many connections of one transport are open at most: nobody takes the places of the owner's own pages. */
export type ConnectionLimits = Record<Asker, { each: number; all: number }>;

export function hasRoomForConnection(
  asker: CallerScope,
  open: readonly CallerScope[],
  most: ConnectionLimits,
): boolean {
  const [kind, who] = askerOf(asker);
  const alike = open.map(askerOf).filter(([other]) => other === kind);
  return alike.length < most[kind].all && alike.filter(([, other]) => other === who).length < most[kind].each;
}

function askerOf(scope: CallerScope): [Asker, who: string] {
  if (scope.kind === 'person') return ['colleague', scope.personId];
  return scope.kind === 'external' ? ['outsider', scope.memberId] : ['owner', ''];
}
