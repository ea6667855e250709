import { attempt } from '../../../common/attempt.ts';
import { allowedAccounts } from '../../../common/models/accounts/paid-use.ts';
import { modelsForUse } from '../../../common/models/models-for-use.ts';
import { isLocalProvider } from '../../../common/models/providers.ts';
import { pinnedRouting } from '../../../common/models/routing-choice.ts';
import { serverBaseUrl } from '../../../common/models/server-base-url.ts';
import type { Account } from '../../../common/records/account.ts';
import { accountServes } from '../../../common/records/catalog-model.ts';
import type { Services } from '../../services.ts';

export type EmbeddingTarget =
  | { kind: 'local' }
  | { kind: 'http'; accountId: string; provider: string; baseUrl: string; model: string; local: boolean };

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

  const [onListed] = modelsForUse('embeddings', services.catalog.list())
    .filter((listed) => listed.model === model && listed.provider === (prefix ?? listed.provider))
    .flatMap((listed) => accounts.filter((account) => accountServes(account, listed)));
  const account =
    accounts.find(({ id }) => id === prefix) ?? onListed ?? accounts.find(({ provider }) => provider === prefix);
  const baseUrl = account && attempt(() => serverBaseUrl(account));
  if (!account || !baseUrl) return undefined;
  const { id: accountId, provider, auth } = account;
  return { kind: 'http', accountId, provider, baseUrl, model, local: auth === 'local' || isLocalProvider(provider) };
}

function canEmbed({ enabled, auth, provider, state }: Account): boolean {
  return enabled && auth !== 'cli' && provider !== 'decision-api' && state !== 'needs_login' && state !== 'disabled';
}
