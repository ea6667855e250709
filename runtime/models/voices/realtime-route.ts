import { attempt } from '../../../common/attempt.ts';
import { OstrelError } from '../../../common/errors.ts';
import { isWorthTrying } from '../../../common/models/accounts/blocked.ts';
import { allowedAccounts, paidFallbackAllowed, paidUseOffError } from '../../../common/models/accounts/paid-use.ts';
import { modelAllowedForUse } from '../../../common/models/connection-entry.ts';
import { modelsForUse } from '../../../common/models/models-for-use.ts';
import { type SocketVoice, socketVoiceOf } from '../../../common/models/realtime-voices.ts';
import { pinnedRouting } from '../../../common/models/routing-choice.ts';
import { type Account, hasKey } from '../../../common/records/account.ts';
import { accountServes } from '../../../common/records/catalog-model.ts';
import type { Services } from '../../services.ts';

type RouteServices = Pick<Services, 'accounts' | 'catalog' | 'settings' | 'clock'>;

export interface RealtimeRoute {
  account: Account;
  engine: SocketVoice['engine'];
  model: string;
}

const ownName = /^gpt-realtime(-\d+(\.\d+)?)?(-mini)?(-\d{4}-\d\d-\d\d)?$/i;

/** Of an account's models the highest is taken. */
const ranks: Record<RealtimeRoute['engine'], (model: string) => number> = {
  'gpt-realtime': (model) => Number(ownName.test(model)),
  'gemini-live': (model) =>
    Number(/gemini-(?:live-)?(\d+(?:\.\d+)?)/i.exec(model)?.[1] ?? 0) - (/thinking/i.test(model) ? 0.5 : 0),
};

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
  const candidates = filter(
    (attempt(() => accounts.list()) ?? []).filter((account) => socketEngineOf(account) !== undefined),
  ).sort((a, b) => a.priority - b.priority);
  const pinned = pinnedRouting(routing, 'voice');
  if (pinned === 'local') return undefined;
  const [, owner, model] = /^([^:]+):\s*(.*\S)\s*$/s.exec(pinned ?? '') ?? [];
  if (owner && model) {
    const account = candidates.find(({ id }) => id === owner) ?? candidates.find(({ provider }) => provider === owner);
    return account && { account, engine: engineOf(account), model };
  }

  const listed = modelsForUse('voice', attempt(() => catalog.list()) ?? []);
  const routes = (modelsOf: (account: Account) => string[]) =>
    candidates.flatMap((account) => {
      const allowed = modelsOf(account).filter((name) => modelAllowedForUse(account, providers, 'voice', name));
      return allowed.map((name) => ({ account, engine: engineOf(account), model: name }));
    });
  const [fromCatalog] = routes((account) => {
    const rank = ranks[engineOf(account)];
    const names = listed.filter((one) => accountServes(account, one)).map((one) => one.model);
    return names.sort((a, b) => rank(b) - rank(a));
  });
  return fromCatalog ?? routes(({ provider }) => [socketVoiceOf(provider)?.model ?? []].flat())[0];
}

/** The voice that the account's key carries over a socket now. */
export function socketEngineOf(account: Account): SocketVoice['engine'] | undefined {
  const works = isWorthTrying(account) && account.state !== 'error';
  return works && hasKey(account) ? socketVoiceOf(account.provider)?.engine : undefined;
}

function engineOf({ provider }: Account): RealtimeRoute['engine'] {
  return socketVoiceOf(provider)?.engine ?? 'gpt-realtime';
}
