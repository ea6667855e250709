import { closestEffort, normalizeEffort } from '../../../common/models/effort-levels.ts';
import { accountServes } from '../../../common/records/catalog-model.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { Turn } from './turn.ts';

/** Asks the engine to go on with another model of the same account. False when it cannot even be asked. */
export function switchInTurn(services: Services, turn: Turn, wish: { modelId?: string; effort?: string }): boolean {
  const { route, runId } = turn;
  const engine = services.engines.get(route.engine);
  const entry = services.catalog.get(wish.modelId ?? route.modelId);
  if (!engine.setModel || entry?.engine !== route.engine || !accountServes(route.account, entry)) return false;
  const effort = closestEffort(normalizeEffort(wish.effort) ?? route.effort, entry.efforts);

  // The route follows at the engine's "model" event: only that says that a step ran on the new model.
  const ask = async () => {
    const took = await engine.setModel?.(runId, entry.model, effort).catch(() => false);
    const stays = `The switch to ${entry.name} did not take inside this turn – I stay on ${route.modelName}.`;
    if (took) turn.note({ modelSet: 'in-turn', model: entry.id, effort, from: route.modelId });
    else await turn.steering.tell(stays);
  };
  void guardedAsync(services.log, 'model not switched inside the turn', ask, { runId });
  return true;
}
