import { attempt } from '../../../common/attempt.ts';
import { OstrelError } from '../../../common/errors.ts';
import { allowedAccounts, paidFallbackAllowed, paidUseOffError } from '../../../common/models/accounts/paid-use.ts';
import { modelAllowedForUse } from '../../../common/models/connection-entry.ts';
import { modelsForUse } from '../../../common/models/models-for-use.ts';
import { pinnedRouting } from '../../../common/models/routing-choice.ts';
import type { Account } from '../../../common/records/account.ts';
import { accountServes } from '../../../common/records/catalog-model.ts';
import type { Services } from '../../services.ts';
import { realtimeProfile } from './realtime-profile.ts';

type RouteServices = Pick<Services, 'accounts' | 'catalog' | 'settings' | 'clock'>;

export interface RealtimeRoute {
  account: Account;
  model: string;
}

/** The key and the model that carry a voice over a socket of this runtime. */
export function realtimeRoute(services: RouteServices): RealtimeRoute | undefined {
  return pickRoute(services, (accounts) => allowedAccounts(services.settings, accounts, services.clock.now()));
}

/** Why there is no route. */
export function realtimeRouteError(services: RouteServices): OstrelError {
  if (!paidFallbackAllowed(services.settings) && pickRoute(services, (accounts) => accounts)) {
    return paidUseOffError(
      'realtime voice here runs only on an API key billed per use (routing.voice in settings.json)',
      { purpose: 'realtime voice', cause: 'pay_per_use' },
    );
  }
  return new OstrelError(
    'unavailable',
    'Realtime voice needs a connected OpenAI or Google API key (or an OpenAI-compatible account with a realtime model).',
  );
}

function pickRoute(
  { accounts, catalog, settings }: RouteServices,
  filter: (accounts: Account[]) => Account[],
): RealtimeRoute | undefined {
  const { routing, providers } = settings.get();
  const candidates = filter((attempt(() => accounts.list()) ?? []).filter(canCarry)).sort(
    (a, b) => a.priority - b.priority,
  );
  const pinned = pinnedRouting(routing, 'voice');
  if (pinned === 'local') return undefined;
  const [, owner, model] = /^([^:]+):\s*(.*\S)\s*$/s.exec(pinned ?? '') ?? [];
  if (owner && model) {
    const account = candidates.find(({ id }) => id === owner) ?? candidates.find(({ provider }) => provider === owner);
    return account && { account, model };
  }

  const listed = modelsForUse('voice', attempt(() => catalog.list()) ?? []);
  const routeTo = (account: Account, models: string[]) =>
    models
      .filter((name) => modelAllowedForUse(account, providers, 'voice', name))
      .map((name) => ({ account, model: name }));
  const fromCatalog = candidates.flatMap((account) => {
    const rank = (name: string) => realtimeProfile(account)?.rank(name) ?? 0;
    const names = listed.filter((one) => accountServes(account, one)).map((one) => one.model);
    return routeTo(
      account,
      names.sort((a, b) => rank(b) - rank(a)),
    );
  });
  const byDefault = candidates.flatMap((account) => {
    const usual = realtimeProfile(account)?.defaultModel;
    return usual ? routeTo(account, [usual]) : [];
  });
  return fromCatalog[0] ?? byDefault[0];
}

function canCarry(account: Account): boolean {
  const { enabled, auth, state } = account;
  const works = enabled && !['needs_login', 'error', 'disabled'].includes(state);
  return works && (auth === 'api_key' || auth === 'env') && realtimeProfile(account) !== undefined;
}
