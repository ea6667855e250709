import { signal } from '@preact/signals';
import type { SignInStart } from '../../../../../common/records/account.ts';
import { findAccount } from '../accounts/account-actions.ts';
import type { ButtonPlan } from '../accounts/plans.ts';
import { isSignedIn } from '../accounts/plans.ts';

/** What the status line shows of a plan's sign-in. */
export interface SetupView {
  provider: ButtonPlan;
  text: string;
  tone?: 'ok' | 'error';
  /** The sign-in page. */
  url?: string;
  accountId?: string;
  retry?: boolean;
}

interface SheetState {
  id: string;
  url: string;
  /** A device code; without one the sheet waits for a pasted code. */
  code?: string;
  /** The account worked when the sheet opened. */
  working: boolean;
  failed?: boolean;
}

export const runningPlan = signal<ButtonPlan | undefined>(undefined);
export const setupView = signal<SetupView | undefined>(undefined);
export const signInSheet = signal<SheetState | undefined>(undefined);

/** Whether the sign-in has to be finished in the sheet, which is then open. */
export function openSignInSheet(id: string, { url, code, paste }: Omit<SignInStart, 'started'>): boolean {
  if (!url || !(code || paste)) return false;
  const account = findAccount(id);
  signInSheet.value = { id, url, code, working: account !== undefined && isSignedIn(account) };
  return true;
}
