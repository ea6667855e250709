import { asNumber, asObject, asText } from '../../../../common/json.ts';

/** What the broker says of signing in after a restart. */
export interface SignInStatus {
  /** It holds the password. */
  stored: boolean;
  account: string;
  lockAfter: boolean;
  /** It stopped using the password, until the current one is stored again. */
  suspended: boolean;
  reason: string;
  /** Of the last attempt. */
  lastResult: string;
  lastAttemptAt: number;
  /** Of the last sign-in by itself; 0 when there was none. */
  lastSignInAt: number;
  /** The screen is still to be locked after it. */
  pendingLock: boolean;
}

/** Kept while it is on. */
export interface SignInConfig {
  secretId: string;
  groupId?: string;
  lockAfter: boolean;
}

const freshMs = 5 * 60_000;

export function readSignInStatus(said: unknown): SignInStatus {
  const status = asObject(said);
  return {
    stored: status.stored === true,
    lockAfter: status.lockAfter === true,
    suspended: status.suspended === true,
    pendingLock: status.pendingLock === true,
    account: asText(status.account),
    reason: asText(status.reason),
    lastResult: asText(status.lastResult),
    lastAttemptAt: asNumber(status.lastAttemptAt) ?? 0,
    lastSignInAt: asNumber(status.lastSignInAt) ?? 0,
  };
}

/** Only right after a sign-in that nobody made: later, a person may be at work. */
export function isLockDue(status: SignInStatus, { now, bootAt }: { now: number; bootAt: number }): boolean {
  const { stored, suspended, lastResult, lockAfter, pendingLock, lastSignInAt } = status;
  const age = now - lastSignInAt;
  const isWanted = stored && !suspended && lockAfter && pendingLock && lastResult === 'signed_in';
  return isWanted && lastSignInAt > 0 && lastSignInAt >= bootAt && age >= 0 && age <= freshMs;
}

export function signInText(status: SignInStatus, config: SignInConfig | undefined): string {
  const { stored, account, lockAfter, suspended, reason, lastResult, lastAttemptAt } = status;
  const from = config ? ` (password from secret://${config.secretId})` : '';
  const locked = lockAfter
    ? 'Right after such a sign-in Tamsel locks the screen; agents unlock it through the broker when they need it.'
    : 'The screen stays unlocked after such a sign-in.';
  const when = lastAttemptAt ? ` at ${new Date(lastAttemptAt).toISOString()}` : '';
  return [
    stored
      ? `Sign-in after a restart is on for ${account}${from}: after Windows restarts, the desktop broker signs in at the sign-in screen itself, so Tamsel starts without anyone.`
      : `Sign-in after a restart is off for ${account || 'this PC'}: after a restart Tamsel waits until someone signs in to Windows.`,
    stored && locked,
    suspended && `Suspended: ${reason} Storing the current Windows password again turns it back on.`,
    lastResult && `Last attempt: ${lastResult}${when}.`,
  ]
    .filter(Boolean)
    .join('\n');
}
