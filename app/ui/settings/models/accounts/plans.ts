import { hasAnswered } from '../../../../../common/models/accounts/blocked.ts';
import {
  type CliProvider,
  type InstallableCli,
  signsInByTerminal,
} from '../../../../../common/models/coding-agents.ts';
import { isPlanProvider, providerName } from '../../../../../common/models/providers.ts';
import type { Account } from '../../../../../common/records/account.ts';
import { capitalized } from '../../../../../common/text/cut-text.ts';

// What the page knows of the plans that are used through a coding CLI.

/** Of an account that isn't kept on one PC. Whom of the colleagues it works for is ticked in Team. */
export const sharedPlanHint =
  'The account and its sign-in go to your other PCs, and to those of colleagues whom you let work with your AI plans';

/** The plans that have a button of their own. */
export const planProviders = ['claude', 'codex', 'antigravity'] as const;

export type ButtonPlan = (typeof planProviders)[number];

export const planBrands: Record<ButtonPlan, string> = { claude: 'Claude', codex: 'ChatGPT', antigravity: 'Google' };

/** The CLIs whose row offers to install them, and for whom. */
export const installHints: Partial<Record<CliProvider, string>> = {
  'grok-cli': 'for SuperGrok or X Premium+',
  'kimi-cli': 'for a Kimi membership',
  'gemini-cli': undefined,
} satisfies Record<Exclude<InstallableCli, ButtonPlan>, string | undefined>;

const knownPlans = ['ultra', 'max', 'pro', 'plus', 'team', 'business', 'enterprise', 'free'];

export function hasPlanButton(provider: string): provider is ButtonPlan {
  return planProviders.some((id) => id === provider);
}

/** "Claude plan", and "Claude plan 2" for "Claude Code 2". A label that the person chose has none. */
export function planName(provider: string, label = providerName(provider)): string | undefined {
  const number = / \d+$/.exec(label)?.[0] ?? '';
  const isDefault = label === `${providerName(provider)}${number}`;
  return hasPlanButton(provider) && isDefault ? `${planBrands[provider]} plan${number}` : undefined;
}

export function planLabel(account: Pick<Account, 'plan'>): string | undefined {
  const plan = planOf(account);
  if (plan === 'api') return 'API key';
  return knownPlans.includes(plan) ? `${capitalized(plan)} plan` : account.plan?.trim();
}

/** A terminal's sign-in cannot be read, so there a failed check counts as signed out. */
export function needsSignIn({ auth, provider, state }: Account): boolean {
  return auth === 'cli' && (state === 'needs_login' || (state === 'error' && signsInByTerminal(provider)));
}

export function isFreeClaudePlan(account: Account): boolean {
  return account.provider === 'claude' && account.state === 'error' && planOf(account) === 'free';
}

/** A free plan is signed in too; its row says what it lacks. */
export function isSignedIn(account: Account): boolean {
  return hasAnswered(account) || (account.state === 'error' && planOf(account) === 'free');
}

/** A Codex or Claude Code login: it has limit windows, and the page can sign it out. */
export function isWatchedPlan({ auth, provider }: Account): boolean {
  return auth === 'cli' && isPlanProvider(provider);
}

export function isChatGptPlanLogin({ auth, provider }: Account): boolean {
  return auth === 'cli' && provider === 'codex';
}

export function canLinkConsole(account: Account): boolean {
  return account.provider === 'claude' && account.auth === 'cli' && !['api', 'free'].includes(planOf(account));
}

/** Such a plan comes with API credits every month. */
export function hasMonthlyCredits(account: Account): boolean {
  return ['max', 'team'].includes(planOf(account));
}

function planOf({ plan = '' }: Pick<Account, 'plan'>): string {
  return plan.trim().toLowerCase();
}
