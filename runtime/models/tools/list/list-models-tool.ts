import { attempt } from '../../../../common/attempt.ts';
import { is } from '../../../../common/fields/is.ts';
import { sourceKind } from '../../../../common/models/accounts/source-kind.ts';
import { tierIndex } from '../../../../common/models/model-tiers.ts';
import { modelsForUse } from '../../../../common/models/models-for-use.ts';
import {
  categoryWords,
  neverStrength,
  type WorkCategory,
  workCategories,
} from '../../../../common/models/work-categories.ts';
import { listPortion } from '../../../../common/portion.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { accountServes, type CatalogModel, categoryStrength } from '../../../../common/records/catalog-model.ts';
import type { Mode } from '../../../../common/records/mode.ts';
import type { CostMode } from '../../../../common/settings/choices.ts';
import { compareText } from '../../../../common/text/compare-text.ts';
import { timeOrDayTime } from '../../../../common/time/format-time.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { isDecisionEntry } from '../../catalog/entries/model-functions.ts';
import {
  type EffectivePolicy,
  effectivePolicy,
  isInBand,
  ownPolicy,
  type Pin,
  pinSourceWords,
  settingsModel,
} from '../../routing/policy/effective-policy.ts';
import { type AccountAccess, accountAccess } from '../../routing/pool/account-access.ts';
import { routeScore, type Scoring } from '../../routing/pool/ranking.ts';
import { earliestUnblock, runsSoon } from '../../routing/why/waits.ts';
import { workCategory } from '../../routing/work-category.ts';
import { decisionStatus, embeddingStatus, modelUsesLine } from '../../uses/model-uses.ts';
import { effortRange, idWithName, listPriceText, signedValue, strengthsLine, temperatureNote } from './model-words.ts';

const maxListedModels = 30;
const maxChars = 10_000;
const costModeWords: Record<CostMode, string> = { best: 'Best', balanced: 'Balanced', economy: 'Cheaper' };

const legend =
  "fit = strength -1…+1 for this work · $in/$out = API list price per 1M tokens (a plan costs nothing per turn while its quota lasts) · smarts = our own routing estimate 0…100, not on AA's scale · AA = Artificial Analysis intelligence index at the strongest effort (https://artificialanalysis.ai) · ours = what we found it good and not good for";
const howToAsk =
  'I ask for one with model.set (its id, or a need such as "stronger" or "cheaper"): it runs from my next context, or at once with now: true, and stays my start model until I, my lead or the person names another.';

export const listModelsTool = defineTool({
  name: 'models.list',
  description:
    'Compares the models I can use, best first for a kind of work. Each with tier, source, efforts, fit, price per 1M tokens, Artificial Analysis index and our smarts; I ask for one with model.set.',
  fields: {
    category: is
      .oneOf(workCategories)
      .maybe()
      .about("Default my mode's; decision and embeddings show what answers those now."),
    includeUnavailable: is.boolean.maybe().about('Also those that cannot run now, with why.'),
  },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: ({ category }) => reversibleEffect(`List models${category ? ` for ${categoryWords(category)}` : ''}`),
  async run(args, { services, agent, mode }) {
    const { catalog, modes, agents } = services;
    if (catalog.index().available.length === 0) await catalog.refresh().catch(() => {});
    if (args.category === 'decision' || args.category === 'embeddings')
      return decisionModelsText(services, args.category);
    return modelListText(services, agents.get(agent.id) ?? agent, modes.get(mode), args);
  },
});

/** What answers decisions or search by meaning now, and what else could. */
function decisionModelsText(services: Services, use: 'decision' | 'embeddings'): string {
  const { available } = services.catalog.index();
  const models = use === 'decision' ? available.filter(isDecisionEntry) : modelsForUse(use, available);
  const accounts = services.accounts.list();
  const line = (model: CatalogModel) => {
    const account = accounts.find((one) => one.enabled && accountServes(one, model));
    return `- ${idWithName(model)} · ${sourceKind(model, account)}`;
  };
  const now = attempt(() =>
    modelUsesLine({ decision: decisionStatus(services), embeddings: embeddingStatus(services) }),
  );
  const connected = `${use === 'decision' ? 'Decision' : 'Embedding'} models connected`;
  const { items, rest } = listPortion(models, maxListedModels, (left) => `… ${left} more not shown.`);
  return [
    ...(now ? [`Now: ${now}`] : []),
    models.length > 0
      ? `${connected} (settings.json routing.${use} takes the id):`
      : `${connected}: none (skill ai-providers shows the ways to add one).`,
    ...items.map(line),
    ...(rest ? [rest] : []),
  ].join('\n');
}

/** The models that an agent can use for a kind of work, ranked as the router ranks them. */
function modelListText(
  services: Services,
  agent: Agent,
  mode: Mode,
  { category: given, includeUnavailable }: { category?: WorkCategory; includeUnavailable?: boolean },
): string {
  const index = services.catalog.index();
  if (index.models.length === 0) {
    return 'No model is connected yet. The person adds a plan, an API key or a local server in Settings → Models.';
  }
  const { routing } = services.settings.get();
  const policy = effectivePolicy(services.kv, agent);
  const { floorTier, ceilingTier, prefer, costMode = routing.costMode } = policy;
  const ownCategory = workCategory(mode.category, undefined);
  const category = given ?? ownCategory;
  const access = accountAccess(services, { forWork: true, agentId: agent.id });
  const minTier = category === ownCategory ? mode.minTier : undefined;
  const models = fittingModels(index.models, access, policy, category, minTier);
  const { runnable, blocked } = rankedRows(services, access, models, { category, costMode, prefer });
  const rows = includeUnavailable ? [...runnable, ...blocked] : runnable;
  const hidden = includeUnavailable ? 0 : blocked.length;
  const pin = policy.pin ?? settingsModel(routing, false);
  const pinned = pin && index.findModel(pin.modelId, access.byUsableAccount);

  const whose = given ? '' : " (my mode's kind of work; category picks another)";
  const band =
    floorTier || ceilingTier
      ? `; my model policy spans ${floorTier ?? 'local'} to ${ceilingTier ?? 'frontier'} models`
      : '';
  const head = `Models I can use for ${categoryWords(category)}${whose}, best first as routing ranks them (model preference ${costModeWords[costMode]}${band}):`;
  const notes = [
    hidden > 0 &&
      `${hidden} more cannot run right now (includeUnavailable: true lists ${hidden > 1 ? 'them' : 'it'} with the reason).`,
    pin ? startModelNote(agent, pin, pinned && modelRow(services, access, pinned)) : leftToWorkNote(agent),
    rows.length > 0 && howToAsk,
  ];
  const whole = (lines: (string | false)[]) => [head, ...lines, ...notes].filter(Boolean).join('\n');
  if (rows.length === 0) return whole([`No model I can use fits ${categoryWords(category)} right now.`]);

  const lines = rows
    .slice(0, maxListedModels)
    .map((row) =>
      modelLine(row, category, { categoryGiven: !!given, pinSource: row.model === pinned ? pin?.source : undefined }),
    );
  for (; ; lines.pop()) {
    const left = rows.length - lines.length;
    const text = whole([
      legend,
      ...lines,
      left > 0 && `… ${left} more not shown${given ? '' : ' (category narrows it)'}.`,
    ]);
    if (text.length <= maxChars || lines.length === 1) return text;
  }
}

function fittingModels(
  models: readonly CatalogModel[],
  access: AccountAccess,
  policy: EffectivePolicy,
  category: WorkCategory,
  minTier: Mode['minTier'],
): CatalogModel[] {
  const fitting = models.filter(
    (model) => isInBand(policy, model) && categoryStrength(model, category) > neverStrength,
  );
  const strongEnough = fitting.filter(({ tier }) => tierIndex(tier) >= tierIndex(minTier));
  return strongEnough.some((model) => runsSoon(access, model)) ? strongEnough : fitting;
}

function startModelNote(agent: Agent, pin: Pin, row: ModelRow | undefined): string {
  const by = pin.source === 'agent' ? setBy(agent) : '';
  const start = `My start model is ${row?.model.name ?? pin.modelId}${by}`;
  return row?.state === 'ok'
    ? `${start}; I run on it from my next context.`
    : `${start}; it cannot run now (${row?.stateText ?? 'no usable account'}) – until then my turns start on a model from the strongest tier that runs at most at its price.`;
}

function leftToWorkNote(agent: Agent): string {
  const by = setBy(agent);
  return by && `My kind of work settles my model${by}.`;
}

function setBy(agent: Agent): string {
  const { pinBy } = ownPolicy(agent);
  return pinBy ? (pinBy.self ? ' (I set it myself)' : ` (${pinBy.name} set it)`) : '';
}

interface ModelRow {
  model: CatalogModel;
  state: 'ok' | 'paid-off' | 'limited' | 'none';
  /** Why it cannot run now. */
  stateText?: string;
  /** The one it would run on. */
  account?: Account;
  /** A newer member of its family can run too. */
  older?: boolean;
}

function modelRow(services: Services, access: AccountAccess, model: CatalogModel): ModelRow {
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
function rankedRows(services: Services, access: AccountAccess, models: CatalogModel[], scoring: Scoring) {
  const index = services.catalog.index();
  const scoreOf = (model: CatalogModel) =>
    routeScore(access.entryOf(model) ?? { model, payer: { costFactor: 1, bonus: 0 } }, scoring);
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

function modelLine(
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
    listPriceText(model),
    model.smarts !== undefined && `smarts ${model.smarts}`,
    model.aaIndex !== undefined && `AA ${model.aaIndex}`,
    model.note && `ours: ${model.note}`,
    temperatureNote(model),
    stateText,
    older && 'older version, runs when named',
    pinSource && pinSourceWords[pinSource],
  ];
  return `- ${parts.filter(Boolean).join(' · ')}`;
}
