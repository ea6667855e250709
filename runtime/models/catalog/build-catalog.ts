import { accountReady, isOutOfReach } from '../../../common/models/accounts/blocked.ts';
import { isMediaProvider } from '../../../common/models/providers.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import type { Services } from '../../services.ts';
import { engineIdOf } from '../accounts/account-engine.ts';
import { catalogOrder } from './catalog-order.ts';
import type { ModelKnowledge } from './entries/catalog-entry.ts';
import { entryFromListing } from './entries/catalog-entry.ts';
import type { OfferedModel } from './entries/listing.ts';
import { mediaModels } from './entries/media-models.ts';
import { withNamedModels } from './entries/named-models.ts';
import type { RefusedModels } from './refused-models.ts';

/** One model for each connection and name. Accounts of a provider without an entry in the settings are one connection. */
export function buildCatalog(
  { accounts, engines, settings }: Services,
  listings: ReadonlyMap<string, OfferedModel[]>,
  knowledge: ModelKnowledge,
  refused: Pick<RefusedModels, 'why'>,
): CatalogModel[] {
  const { providers = {}, routing } = settings.get();
  const models = new Map<string, CatalogModel>();
  for (const account of accounts.list()) {
    const { provider } = account;
    const isMedia = isMediaProvider(provider);
    const engine = isMedia || provider === 'decision-api' ? 'compatible' : engineIdOf({ engines }, provider);
    if (!engine) continue;
    const entry = Object.hasOwn(providers, account.id) ? providers[account.id] : undefined;
    const connection = { id: entry ? account.id : provider, provider, engine };
    const listing = isMedia ? mediaListing(provider) : (listings.get(account.id) ?? []);

    for (const listed of entry ? withNamedModels(listing, account, entry, routing) : listing) {
      const model = models.get(`${connection.id}:${listed.model}`) ?? entryFromListing(connection, listed, knowledge);
      // A connection called "openai" may lead elsewhere than the provider of that name; one id has one provider.
      if (model.provider !== provider) continue;
      models.set(model.id, model);
      model.accounts.push(account.id);
      const why = refused.why(account.id, model.model);
      if (why) model.refused = { ...model.refused, [account.id]: why };
      else model.available ||= accountReady(account) || isOutOfReach(account);
    }
  }
  return catalogOrder([...models.values()]);
}

function mediaListing(provider: string): OfferedModel[] {
  return mediaModels
    .filter((row) => row.provider === provider)
    .map(({ model, name }) => ({ model, name, efforts: [] }));
}
