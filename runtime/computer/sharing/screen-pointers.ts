import type { HandsResults } from '../../../common/desktop/hands.ts';
import { humanId } from '../../../common/ids.ts';
import { surfaceName } from '../../../common/pointer/surface.ts';
import type { Point, TimedPoint } from '../../../common/pointer/timed-point.ts';
import { brief } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { knownMemberName } from '../../visibility/member-names.ts';
import type { ComputerActor } from '../computer-actor.ts';

const surface = surfaceName('screen', 'local');
const mostOthers = 3;

/** Where agents and the person point on this PC's screen. */
export class ScreenPointers {
  constructor(
    private readonly services: Pick<Services, 'pointers' | 'settings' | 'agents' | 'people' | 'pcs' | 'clock'>,
  ) {}

  agent(caller: ComputerActor | undefined, { x, y }: Point, action: string, path?: TimedPoint[]): void {
    if (!caller) return;
    const actor = { kind: 'agent', id: caller.key, name: caller.name } as const;
    this.services.pointers.point({ surface, actor, x, y, action, ...(path && path.length > 1 && { path }) });
  }

  person({ x, y, idleMs = 0, window }: HandsResults['cursor']): void {
    if (x === undefined || y === undefined) return;
    const { pointers, pcs, clock } = this.services;
    const name = knownMemberName(this.services, pcs.person()) ?? 'Someone';
    const actor = { kind: 'person', id: humanId, name } as const;
    const target = window ? { role: 'window', name: brief(window, 80) } : undefined;
    pointers.point({ surface, actor, x, y, action: 'move', at: clock.now() - idleMs, target });
  }

  /** For an agent: what the others do here; empty when nobody does anything. */
  others(caller: ComputerActor | undefined): string {
    if (!caller) return '';
    return this.services.pointers.line(surface, caller.key).split('\n').slice(0, mostOthers).join('\n');
  }
}
