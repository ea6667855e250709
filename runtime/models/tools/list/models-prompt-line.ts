import { type SourceKind, sourceKind, sourceKinds } from '../../../../common/models/accounts/source-kind.ts';
import { modelFamily } from '../../../../common/models/model-family.ts';
import { isLocalProvider } from '../../../../common/models/providers.ts';
import { specialUses } from '../../../../common/models/special-uses.ts';
import { toldApart } from '../../../../common/named.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { compareText } from '../../../../common/text/compare-text.ts';
import { dotted, joined } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import { accountAccess } from '../../routing/pool/account-access.ts';
import { listPriceText, temperatureNote } from './model-words.ts';

const maxNamed = 8;

/** A model with the accounts that may run it. */
interface UsableModel {
  model: CatalogModel;
  accounts: Account[];
}

/** Of each family the newest model that can do an agent's work right now. */
export function usableModels(services: Services, agentId: string): UsableModel[] {
  const access = accountAccess(services, { agentId });
  return services.catalog.index().families.flatMap((family) => {
    for (const generation of family) {
      const usable = generation
        .map(({ model }) => ({ model, accounts: access.accountsFor(model) }))
        .filter(({ model, accounts }) => accounts.length > 0 && !specialUses(model));
      if (usable.length > 0) return usable;
    }
    return [];
  });
}

/** The few models that an agent's prompt names. `uses`: by model, how many recent runs it had. */
export function modelsPromptLine(models: UsableModel[], uses: ReadonlyMap<string, number>): string {
  const groups = variantGroups(models)
    .flatMap((variants) => summarize(variants, uses) ?? [])
    .sort(
      (a, b) =>
        b.uses - a.uses || (b.aaIndex ?? -1) - (a.aaIndex ?? -1) || b.smarts - a.smarts || compareText(a.name, b.name),
    );
  if (groups.length === 0) return '';
  const named = groups.slice(0, maxNamed);
  // One model that was never used keeps a place, or habit would hide a better newcomer for good.
  const untried = groups.find((group) => group.uses === 0 && group.aaIndex !== undefined);
  if (untried && !named.includes(untried)) named[maxNamed - 1] = untried;
  const names = toldApart(named, ({ name }) => name, [({ accounts }) => accounts]);
  const texts = named.map(({ price, rest }, index) => dotted([joined(' ', [names[index], price]), ...rest]));
  const more = groups.length > maxNamed ? ` (+${groups.length - maxNamed} more in models.list)` : '';
  return `Models I can use (API $ in/out per 1M tokens · AA = Artificial Analysis intelligence score, higher is better · how a turn is paid): ${texts.join('; ')}${more}. A plan costs me nothing per turn while its quota lasts, an API key pays every token, a local model costs nothing.`;
}

/** One version of a family, on a plan and on a key, is one model to an agent. */
function variantGroups(models: UsableModel[]): UsableModel[][] {
  const groups = new Map<string, UsableModel[]>();
  for (const usable of models.toSorted((a, b) => compareText(a.model.id, b.model.id))) {
    const { id, provider, model } = usable.model;
    const isCustom = provider === 'compatible' || isLocalProvider(provider);
    const { family, version } = isCustom ? { family: '', version: [] } : modelFamily(model);
    const key = family ? `${family} ${version.join('.')}` : id;
    groups.set(key, [...(groups.get(key) ?? []), usable]);
  }
  return [...groups.values()];
}

function summarize(variants: UsableModel[], uses: ReadonlyMap<string, number>) {
  const paidBy = (kind: SourceKind) =>
    variants.filter(({ model, accounts }) => accounts.some((account) => sourceKind(model, account) === kind));
  const kinds = sourceKinds.filter((kind) => paidBy(kind).length > 0);
  const models = [...new Set(kinds.flatMap(paidBy))].map(({ model }) => model);
  const [first] = models;
  if (!first) return undefined;
  const aaIndex = models.find((model) => model.aaIndex !== undefined)?.aaIndex;
  return {
    name: first.name,
    aaIndex,
    smarts: first.smarts ?? -1,
    uses: models.reduce((sum, { id }) => sum + (uses.get(id) ?? 0), 0),
    accounts: [...new Set(variants.flatMap(({ accounts }) => accounts.map(({ label }) => label)))].join(' or '),
    price: models.map(listPriceText).find(Boolean),
    rest: [aaIndex !== undefined && `AA ${aaIndex}`, kinds.join(' or '), temperatureNote(first)],
  };
}
