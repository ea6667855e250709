import { attempt } from '../../../../common/attempt.ts';
import { billingClass } from '../../../../common/models/accounts/billing-class.ts';
import { stateAt } from '../../../../common/models/accounts/blocked.ts';
import { allowedAccounts } from '../../../../common/models/accounts/paid-use.ts';
import { type LoginMediaOption, loginMediaOptions } from '../../../../common/models/login-media-options.ts';
import type { ModelUse } from '../../../../common/models/model-uses.ts';
import { effectiveRouting } from '../../../../common/models/routing-choice.ts';
import type { Account } from '../../../../common/records/account.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import type { Services } from '../../../services.ts';
import { agyHear } from '../plans/agy/agy-hear.ts';
import { planImage } from '../plans/plan-image.ts';

/** A coding CLI's login that does a media job on its subscription. */
interface MediaLogin<Run = unknown> extends LoginMediaOption {
  /** The largest recording it takes. */
  maxBytes?: number;
  ready(services: Services): Account | undefined;
  run: Run;
}

export interface LoginPick<Run = unknown> {
  login: MediaLogin<Run>;
  account: Account;
}

export const mediaLogins = {
  image: loginsOf('image', { ready: planImageAccount, run: planImage }),
  stt: loginsOf('stt', { ready: agyPlanAccount, run: agyHear, maxBytes: 20 * mebibyte }),
  tts: [],
  music: [],
  sound: [],
  video: [],
};

/** The logins that are ready. `named`: the routing value names the first. */
export function loginPicks<Run = unknown>(
  services: Services,
  logins: readonly MediaLogin<Run>[],
  key: ModelUse,
): { picks: LoginPick<Run>[]; named: boolean } {
  const value = effectiveRouting(services.settings.get().routing, key);
  const isNamed = ({ login }: LoginPick<Run>) => login.value === value;
  const picks = (value === 'off' ? [] : logins).flatMap((login) => {
    const account = attempt(() => login.ready(services));
    return account ? { login, account } : [];
  });
  return { picks: picks.sort((a, b) => Number(isNamed(b)) - Number(isNamed(a))), named: picks.some(isNamed) };
}

function planImageAccount(services: Services): Account | undefined {
  return planAccount(services, 'codex', 'codex');
}

function agyPlanAccount(services: Services): Account | undefined {
  return services.agy.here() ? planAccount(services, 'acp', 'antigravity') : undefined;
}

function planAccount({ accounts, settings, clock }: Services, engine: 'codex' | 'acp', provider: string) {
  const now = clock.now();
  return allowedAccounts(settings, accounts.candidates(engine), now).find(
    (account) =>
      account.provider === provider &&
      account.enabled &&
      stateAt(account, now) === 'ok' &&
      billingClass(account) === 'plan',
  );
}

function loginsOf<Run>(use: ModelUse, way: Omit<MediaLogin<Run>, keyof LoginMediaOption>): MediaLogin<Run>[] {
  const option = loginMediaOptions[use];
  return option ? [{ ...option, ...way }] : [];
}
