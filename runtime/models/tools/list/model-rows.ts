import { sourceKind } from '../../../../common/models/accounts/source-kind.ts';
import type { WorkCategory } from '../../../../common/models/work-categories.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { categoryStrength } from '../../../../common/records/catalog-model.ts';
import { compareText } from '../../../../common/text/compare-text.ts';
import { timeOrDayTime } from '../../../../common/time/format-time.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { pinSourceWords } from '../../routing/ladder/pin-steps.ts';
import type { Pin } from '../../routing/policy/effective-policy.ts';
import type { AccountAccess } from '../../routing/pool/account-access.ts';
import type { Scoring } from '../../routing/pool/ranking.ts';
import { routeScore } from '../../routing/pool/ranking.ts';
import { earliestUnblock } from '../../routing/why/waits.ts';
import { effortRange, idWithName, priceText, signedValue, strengthsLine, temperatureText } from './model-words.ts';

export interface ModelRow {
  model: CatalogModel;
  state: 'ok' | 'paid-off' | 'limited' | 'none';
  /** Why it cannot run now. */
  stateText?: string;
  /** The one it would run on. */
  account?: Account;
  /** A newer member of its family can run too. */
  older?: boolean;
}

export function modelRow(services: Services, access: AccountAccess, model: CatalogModel): ModelRow {
  const [[account], [healthy]] = [access.accountsFor(model), access.healthy(model)];
  if (account) return { model, state: 'ok', account };
  if (!model.available) return { model, state: 'none', stateText: 'no usable account' };
  if (healthy) {
    const stateText = 'would cost money, and paid use is off (settings.json routing.allowPaidFallback)';
    return { model, state: 'paid-off', stateText, account: healthy };
  }
  const block = earliestUnblock(access, [model]);
  const when = block ? `until ${timeOrDayTime(block.until, personZone(services), access.now)}` : 'right now';
  return { model, state: 'limited', stateText: `limited ${when}` };
}

/** The models as the router scores them: what can run, with older versions last, and what cannot. */
export function rankedRows(services: Services, access: AccountAccess, models: CatalogModel[], scoring: Scoring) {
  const index = services.catalog.index();
  const scoreOf = (model: CatalogModel) =>
    routeScore(access.entryOf(model) ?? { model, seat: { costFactor: 1, bonus: 0 } }, scoring);
  const rows = models
    .map((model) => ({ ...modelRow(services, access, model), score: scoreOf(model) }))
    .sort((a, b) => b.score - a.score || compareText(a.model.id, b.model.id));
  const canRun = new Set(rows.filter(({ state }) => state === 'ok').map(({ model }) => model));
  const runnable: ModelRow[] = rows
    .filter(({ model }) => canRun.has(model))
    .map((row) => ({ ...row, older: index.successorsOf(row.model).some((newer) => canRun.has(newer)) }))
    .sort((a, b) => Number(a.older) - Number(b.older));
  return { runnable, blocked: rows.filter(({ model }) => !canRun.has(model)) };
}

export function modelLine(
  { model, account, stateText, older }: ModelRow,
  category: WorkCategory,
  { categoryGiven, pinSource }: { categoryGiven: boolean; pinSource?: Pin['source'] },
): string {
  const parts = [
    idWithName(model),
    model.tier,
    sourceKind(model, account),
    effortRange(model.efforts),
    `fit ${signedValue(categoryStrength(model, category))}`,
    !categoryGiven && strengthsLine(model, category),
    priceText(model),
    model.smarts !== undefined && `smarts ${model.smarts}`,
    model.aaIndex !== undefined && `AA ${model.aaIndex}`,
    model.note && `ours: ${model.note}`,
    temperatureText(model),
    stateText,
    older && 'older version, runs when named',
    pinSource && pinSourceWords[pinSource],
  ];
  return `- ${parts.filter(Boolean).join(' · ')}`;
}
