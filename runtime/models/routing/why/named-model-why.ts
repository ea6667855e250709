import { paidOnlyText } from '../../../../common/models/accounts/paid-use-texts.ts';
import { tierIndex } from '../../../../common/models/model-tiers.ts';
import { categoryWords } from '../../../../common/models/work-categories.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { timeOrDayTime } from '../../../../common/time/format-time.ts';
import { personZone } from '../../../storage/person-zone.ts';
import type { Weighing } from '../ladder/weighing.ts';
import type { ModelFault } from '../pool/candidate-pool.ts';
import { earliestUnblock, shortPause } from './waits.ts';

export function faultWords({ scoring }: Weighing, fault: ModelFault | 'policy'): string {
  if (fault === 'never') return `not for ${categoryWords(scoring.category)}`;
  return fault === 'policy' ? 'outside the model policy' : `needs ${fault}`;
}

/** For a model that has no account to run on; nothing unless the paid-use rule holds one back. */
export function paidOnlyWords({ pool }: Weighing, model: CatalogModel): string | undefined {
  const causes = pool.access.lockedFor(model).map(({ cause }) => cause);
  return causes.length > 0 ? paidOnlyText(causes) : undefined;
}

/** For a model that each of its accounts refuses; nothing while any takes it. */
export function refusalWords({ pool }: Weighing, model: CatalogModel | undefined): string | undefined {
  return model && pool.access.enabledFor(model).length === 0 ? Object.values(model.refused ?? {})[0] : undefined;
}

/** Why a model cannot run. `settled`: the agent is on it already, and so is not held to the turn's least tier. */
export function namedModelWhy(
  weighing: Weighing,
  model: CatalogModel | undefined,
  { settled }: { settled: boolean },
): string {
  const { pool, services } = weighing;
  const { exclude, now } = pool.access;
  const refusal = refusalWords(weighing, model);
  if (refusal) return refusal;
  if (!model?.available) return 'no account of it is connected';
  if (model.accounts.some((id) => services.router.late.ids.includes(id))) return 'it did not answer lately';
  if ([model.id, ...model.accounts].some((id) => exclude.includes(id))) return 'it just failed in this turn';
  const fault = pool.unusable(model) ?? (pool.inBand(model) ? undefined : 'policy');
  if (fault) return faultWords(weighing, fault);
  if (!settled && tierIndex(model.tier) < pool.tierFloor) return 'below the tier this mode asks for';
  const paidOnly = paidOnlyWords(weighing, model);
  if (paidOnly) return `${paidOnly} while paid use is off`;

  const block = earliestUnblock(pool.access, [model]);
  if (!block) return 'no account of it can run now';
  const until = timeOrDayTime(block.until, personZone(services), now);
  return `no account of it can run now (${shortPause(block, now) ? 'paused' : 'limited'} until ${until})`;
}
