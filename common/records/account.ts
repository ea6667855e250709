import type { AccountProvider } from '../models/providers.ts';
import type { accountColumns, accountColumnsHere } from './account-columns.ts';
import type { RecordOf } from './record-of.ts';

/** Whether such an account has a key, by which a service that isn't free is paid for each use. */
const keyed = { cli: false, api_key: true, env: true, local: false, none: false };
type AccountAuth = keyof typeof keyed;

export const accountAuths = Object.keys(keyed) as AccountAuth[];

export function hasKey({ auth }: Pick<Account, 'auth'>): boolean {
  return keyed[auth];
}

export type AccountState = 'unknown' | 'ok' | 'needs_login' | 'error' | 'cooling' | 'unreachable' | 'disabled';

/** One way of reaching models: a signed-in coding CLI, an API key, a local server or a keyless endpoint. */
export type Account = RecordOf<typeof accountColumns & typeof accountColumnsHere>;

/**
 * What only the person can mend. A "billing" problem switches the account off; without "credit", at the "cap" that they have set
 * for it at its provider, or with a "key" that a call was refused for, it rests.
 */
export interface AccountHold {
  reason: 'billing' | 'credit' | 'cap' | 'key';
  /** When the provider last said so. */
  since: number;
  /** The provider's words. */
  message?: string;
}

export interface UsageWindow {
  /** "weekly", "5h", "2d"; one that counts only for some models names them after a hyphen, as "weekly-opus". */
  name: string;
  windowMinutes: number;
  usedPercent: number;
  resetsAt?: number;
}

export interface ResetCredit {
  id: string;
  title?: string;
  expiresAt?: number;
}

export interface ResetCredits {
  available: number;
  credits?: ResetCredit[];
}

/** How much of a plan's included quota is used. */
export interface UsageLimits {
  windows: UsageWindow[];
  readAt: number;
  /** In a new reading, a key without a value says that the plan has no resets; a missing key says nothing. */
  resets?: ResetCredits;
  /** Until when the plan is known to run on paid extra usage. */
  overageUntil?: number;
  /** A new reading that covers one window, not the whole account. */
  partial?: boolean;
}

/** One plan login in the usage pane. */
export interface UsageSummary {
  accountId: string;
  provider: AccountProvider;
  label: string;
  name?: string;
  /** The best usable account of its engine now. */
  active: boolean;
  weeklyRemainingPercent?: number;
  weeklyResetsAt?: number;
  limits?: UsageLimits & { stale: boolean };
}

export interface SignInStart {
  started: boolean;
  url?: string;
  /** A device code to type on the sign-in page. */
  code?: string;
  /** The sign-in page shows a code that the person pastes back. */
  paste?: boolean;
}

/** A new plan login comes with the start of its sign-in. */
export interface AddedAccount extends Account, Pick<SignInStart, 'code' | 'paste'> {
  signInUrl?: string;
}

export const resetOutcomes = ['reset', 'nothingToReset', 'noCredit', 'alreadyRedeemed'] as const;
export type ResetOutcome = (typeof resetOutcomes)[number];

export type AccountTestResult =
  | { ok: true; ms: number; model: string }
  | { ok: false; reason: 'error' | 'plan' | 'paid' | 'signed_out' | 'missing' | 'limit'; message: string };
