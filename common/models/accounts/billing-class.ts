import { type Account, hasKey } from '../../records/account.ts';
import { isLocalProvider, isPlanProvider } from '../providers.ts';

type BillingClass = 'free' | 'plan' | 'paid';

type Billed = Pick<Account, 'auth' | 'provider' | 'plan' | 'credits'>;

export function billingClass(account: Billed | undefined): BillingClass {
  if (!account) return 'plan';
  const { auth, provider, plan, credits } = account;
  if (auth === 'local' || isLocalProvider(provider)) return 'free';
  if (hasKey({ auth })) return credits ? 'plan' : 'paid';
  if (auth === 'cli') return plan?.trim().toLowerCase() === 'api' && !credits ? 'paid' : 'plan';
  return 'free';
}

export function isPaidAccount(account: Billed | undefined): boolean {
  return billingClass(account) === 'paid';
}

/** A key that could carry a plan's API credits. */
export function isPaidApiAccount({ auth, provider, plan }: Billed): boolean {
  return ['anthropic', 'openai', 'compatible'].includes(provider) && isPaidAccount({ auth, provider, plan });
}

/** Whether the account has a limit that paid extra usage could go past. */
export function extraUsagePossible({ auth, provider, plan }: Billed): { possible: boolean; reason?: string } {
  const billing = billingClass({ auth, provider, plan });
  const no = (reason: string) => ({ possible: false, reason });
  if (auth !== 'cli') {
    return billing === 'free'
      ? no('This is free and has no limit to go past.')
      : no('An API key has no plan limit to go past: every use is billed already.');
  }
  if (billing === 'paid') return no('Signed in with an API key: billed per use already, no plan limit to go past.');
  return isPlanProvider(provider)
    ? { possible: true }
    : no('No paid extra usage for this plan – it waits for its reset.');
}
