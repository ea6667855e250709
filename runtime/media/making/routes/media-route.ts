import { attempt } from '../../../../common/attempt.ts';
import { isPaidAccount } from '../../../../common/models/accounts/billing-class.ts';
import { allowedAccounts } from '../../../../common/models/accounts/paid-use.ts';
import { modelAllowedForUse } from '../../../../common/models/connection-entry.ts';
import type { MediaFunction, ModelUse } from '../../../../common/models/model-uses.ts';
import { modelChoices } from '../../../../common/models/models-for-use.ts';
import { staysNearby } from '../../../../common/models/providers.ts';
import { routingOf } from '../../../../common/models/routing-choice.ts';
import type { Account } from '../../../../common/records/account.ts';
import { accountServes, type CatalogModel } from '../../../../common/records/catalog-model.ts';
import type { Services } from '../../../services.ts';
import { loginPicks, mediaLogins } from './media-logins.ts';

export interface MediaChoice {
  modelId: string;
  accountId: string;
  provider: string;
  /** The provider's name for it. */
  model: string;
  source: 'settings' | 'auto';
}

export interface MediaRouteResult {
  choice?: MediaChoice;
  /** The routing value, where it means a model of the catalog or "off". */
  setting?: string;
  /** No account may run the model that is set. */
  settingUnavailable: boolean;
  off: boolean;
  /** Only the paid-use setting holds the set model back. */
  settingLocked?: true;
  /** Only the paid-use setting holds every model back. */
  locked?: true;
}

/**
 * The model and account that serve a purpose right now. Never throws. `atHome`: for what is to stay at home, where only what
 * the person chose for this purpose may be elsewhere.
 */
export function mediaRoute(
  services: Services,
  purpose: MediaFunction,
  use: ModelUse = purpose,
  atHome = false,
): MediaRouteResult {
  const { routing, providers } = services.settings.get();
  const key = use === 'speech' && routingOf(routing, use) === 'auto' ? 'tts' : use;
  const value = routingOf(routing, key);
  if (value === 'off') return { setting: value, settingUnavailable: false, off: true };
  const namesNoModel =
    value === 'auto' ||
    (purpose === 'stt' && ['codex', 'local'].includes(value)) ||
    loginPicks<unknown>(services, mediaLogins[purpose], key).named;
  const setting = namesNoModel ? undefined : value;

  const mayServe = (account: Account, { model, caps }: CatalogModel) =>
    (!atHome || (staysNearby(account) && !caps.passedOn)) &&
    [key, use].some((named) => modelAllowedForUse(account, providers, named, model));
  const offered = modelChoices(purpose, setting ?? 'auto', attempt(() => services.catalog.list()) ?? []).flatMap(
    ({ model, source }) => {
      const accounts = accountsUnpaidFirst(services, model).filter((one) => source !== 'auto' || mayServe(one, model));
      return accounts.length > 0 ? { model, source, accounts } : [];
    },
  );
  const allowed = offered.flatMap(({ model, source, accounts }) => {
    const [account] = allowedAccounts(services.settings, accounts, services.clock.now(), model.model);
    return account ? { model, source, account } : [];
  });
  const isSet = ({ source }: { source: string }) => source === 'settings';
  const set = allowed.find(isSet);
  const best = set ?? allowed.find(({ account }) => !isPaidAccount(account)) ?? allowed[0];
  return {
    ...(best && {
      choice: {
        modelId: best.model.id,
        accountId: best.account.id,
        provider: best.model.provider,
        model: best.model.model,
        source: best.source,
      },
    }),
    ...(setting && { setting }),
    settingUnavailable: !!setting && !set,
    off: false,
    ...(!set && offered.some(isSet) && { settingLocked: true }),
    ...(!best && offered.length > 0 && { locked: true }),
  };
}

function accountsUnpaidFirst({ accounts }: Services, model: CatalogModel): Account[] {
  return (attempt(() => accounts.candidates(model.engine, model.model)) ?? [])
    .filter((account) => accountServes(account, model))
    .sort((a, b) => Number(isPaidAccount(a)) - Number(isPaidAccount(b)));
}
