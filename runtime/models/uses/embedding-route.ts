import { attempt } from '../../../common/attempt.ts';
import { isWorthTrying } from '../../../common/models/accounts/blocked.ts';
import { allowedAccounts } from '../../../common/models/accounts/paid-use.ts';
import { modelsForUse } from '../../../common/models/models-for-use.ts';
import { isLocalProvider } from '../../../common/models/providers.ts';
import { pinnedRouting } from '../../../common/models/routing-choice.ts';
import { serverBaseUrl } from '../../../common/models/server-base-url.ts';
import type { Account } from '../../../common/records/account.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import { accountServes } from '../../../common/records/catalog-model.ts';
import type { Services } from '../../services.ts';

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

  const listed = () =>
    embeddingCandidates(services, accounts).find(
      (candidate) =>
        candidate.model.model === model && candidate.model.provider === (prefix ?? candidate.model.provider),
    );
  const account =
    accounts.find(({ id }) => id === prefix) ??
    listed()?.account ??
    accounts.find(({ provider }) => provider === prefix);
  return account && modelEndpoint(account, model);
}

/** Each embedding model of the catalog with the first of these accounts that serves it. */
function embeddingCandidates({ catalog }: Services, accounts: Account[]): { account: Account; model: CatalogModel }[] {
  return modelsForUse('embeddings', catalog.list()).flatMap((model) => {
    const account = accounts.find((candidate) => accountServes(candidate, model));
    return account ? { account, model } : [];
  });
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
