import { attempt } from '../../../common/attempt.ts';
import { isWorthTrying } from '../../../common/models/accounts/blocked.ts';
import { allowedAccounts } from '../../../common/models/accounts/paid-use.ts';
import { isLocalProvider, staysNearby } from '../../../common/models/providers.ts';
import { pinnedRouting } from '../../../common/models/routing-choice.ts';
import { serverBaseUrl } from '../../../common/models/server-base-url.ts';
import type { Account } from '../../../common/records/account.ts';
import { accountServes, type CatalogModel } from '../../../common/records/catalog-model.ts';
import type { Services } from '../../services.ts';
import { staysNearbyOn } from '../routing/policy/bond.ts';

export interface ModelEndpoint {
  kind: 'http';
  accountId: string;
  provider: string;
  baseUrl: string;
  model: string;
  /** The server runs on this PC. */
  local: boolean;
}

type EmbeddingTarget = { kind: 'local' } | ModelEndpoint;

/** The model chosen for search by meaning, on an account that the paid-use rule allows. */
export function embeddingRoute(services: Services, localAllowed: boolean): EmbeddingTarget | undefined {
  return embeddingTarget(services, localAllowed, (accounts) =>
    allowedAccounts(services.settings, accounts, services.clock.now()),
  );
}

export function embeddingPaidNote(services: Services, localAllowed: boolean): string | undefined {
  if (embeddingRoute(services, localAllowed) || !embeddingTarget(services, localAllowed, (all) => all))
    return undefined;
  return 'The chosen embedding model costs money and paid use is off (settings.json routing.allowPaidFallback), so these hits are ranked by their words alone.';
}

function embeddingTarget(
  services: Services,
  localAllowed: boolean,
  filter: (accounts: Account[]) => Account[],
): EmbeddingTarget | undefined {
  const choice = pinnedRouting(services.settings.get().routing, 'embeddings');
  if (!choice) return undefined;
  if (choice === 'local') return localAllowed ? { kind: 'local' } : undefined;
  const all = services.accounts.list();
  const usable = filter(all.filter(canEmbed));
  const colon = choice.indexOf(':');
  const [prefix, model] = [choice.slice(0, Math.max(0, colon)), choice.slice(colon + 1)];
  if (all.some(({ id }) => id === prefix)) {
    const named = usable.find(({ id }) => id === prefix);
    return named && modelEndpoint(named, model);
  }

  // No account is named. The texts for a model at home go no further while that is away.
  const accounts = staysNearbyOn(services, choice) ? usable.filter(staysNearby) : usable;
  const isChosen = (one: CatalogModel) => one.model === choice || (one.model === model && one.provider === prefix);
  for (const one of services.catalog.list().filter((one) => one.available && isChosen(one))) {
    const account = accounts.find((each) => accountServes(each, one));
    if (account) return modelEndpoint(account, one.model);
  }
  // A custom server is no service that its provider would name: the texts would go to somebody else's.
  const ofService = accounts.find(({ provider }) => provider === prefix && provider !== 'compatible');
  return ofService && modelEndpoint(ofService, model);
}

/** Nothing when the account's address is not valid. */
function modelEndpoint(account: Account, model: string): ModelEndpoint | undefined {
  const baseUrl = attempt(() => serverBaseUrl(account));
  if (!baseUrl) return undefined;
  const { id: accountId, provider, auth } = account;
  return { kind: 'http', accountId, provider, baseUrl, model, local: auth === 'local' || isLocalProvider(provider) };
}

function canEmbed(account: Account): boolean {
  return isWorthTrying(account) && account.auth !== 'cli' && account.provider !== 'decision-api';
}
