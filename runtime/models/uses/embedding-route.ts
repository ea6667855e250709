import { attempt } from '../../../common/attempt.ts';
import { isWorthTrying } from '../../../common/models/accounts/blocked.ts';
import { allowedAccounts } from '../../../common/models/accounts/paid-use.ts';
import { modelsForUse } from '../../../common/models/models-for-use.ts';
import { isLocalProvider, staysNearby } from '../../../common/models/providers.ts';
import { pinnedRouting } from '../../../common/models/routing-choice.ts';
import { serverBaseUrl } from '../../../common/models/server-base-url.ts';
import type { Account } from '../../../common/records/account.ts';
import { accountServes } from '../../../common/records/catalog-model.ts';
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
  const colon = choice.indexOf(':');
  const [prefix, model] = colon > 0 ? [choice.slice(0, colon), choice.slice(colon + 1)] : [undefined, choice];
  const accounts = filter(services.accounts.list().filter(canEmbed));
  const account =
    accounts.find(({ id }) => id === prefix) ??
    servingAccount(services, accounts, { choice, prefix, model }) ??
    // A custom server is no service that its provider would name: the texts would go to somebody else's.
    accounts.find(({ provider }) => provider === prefix && provider !== 'compatible');
  return account && modelEndpoint(account, model);
}

/** The first of the accounts that lists the model. Texts for one at home go no further while that is away. */
function servingAccount(
  services: Services,
  accounts: Account[],
  { choice, prefix, model }: { choice: string; prefix?: string; model: string },
): Account | undefined {
  const models = services.catalog.list();
  const named = prefix
    ? models.filter(({ available, provider }) => available && provider === prefix)
    : modelsForUse('embeddings', models);
  const isHome = staysNearbyOn(services, choice);
  const serving = named
    .filter((one) => one.model === model)
    .flatMap((one) => accounts.filter((account) => accountServes(account, one)));
  return serving.find((account) => !isHome || staysNearby(account));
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
