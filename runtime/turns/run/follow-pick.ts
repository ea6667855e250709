import { raceAbort } from '../../../common/race-abort.ts';
import type { Services } from '../../services.ts';
import type { NoRoute } from '../route/no-route.ts';
import type { RouteChooser } from '../route/route-chooser.ts';
import { withCurrentPick } from '../route/route-plan.ts';
import type { Turn } from './turn.ts';

/** Moves the turn to the model that the person picked with its newest lines. Gives why that cannot be. */
export async function followPick(
  services: Services,
  turn: Turn,
  routes: RouteChooser,
  exclude: readonly string[] = [],
): Promise<NoRoute | undefined> {
  const plan = withCurrentPick(services, turn.work, turn.plan);
  if (plan === turn.plan) return undefined;
  const next = await raceAbort(turn.signal, routes.choose(plan.request, exclude));
  if ('why' in next) return next;
  turn.switchTo(next, plan);
  return undefined;
}
