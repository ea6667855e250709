import type { CliProvider } from '../../../../common/models/providers.ts';
import type { Account, AddedAccount, SignInStart } from '../../../../common/records/account.ts';
import { notBuilt } from '../../../not-built.ts';
import type { AccountsService } from '../accounts-service.ts';
import { CliInstaller } from '../installs/cli-installer.ts';
import { PlanResets } from '../plan-resets.ts';

/** Whose login a CLI's files hold. `who` is the organisation or account behind the address. */
export interface LoginIdentity {
  email?: string;
  who?: string;
}

/** A login home that some company on this PC made. */
export interface SharedHome {
  provider: 'codex' | 'claude';
  /** The folder's name. */
  id: string;
  home: string;
  email?: string;
  signedIn?: boolean;
}

/** What the accounts need of the CLIs' home folders so far. */
export interface CliAccounts {
  add(provider: CliProvider, label: string | undefined, defaultLabel: string, away?: boolean): Promise<AddedAccount>;
  /** Gives the PC's own Codex login a home. */
  found(account: Account): Account;
  /** Copies the PC's newer Codex login into the account's home, and says whether it did. */
  retake(account: Account): boolean;
  note(account: Account): void;
  shared(): SharedHome[];
  defaultLogin(provider: string): LoginIdentity;
  /** The owner that the login files of a home name, and their time; without a home, those of the PC's own login. */
  held(login: { provider: string; home?: string }): { who?: string; at: number };
  markSignedOut(account: Account): void;
  isSignedOut(account: Account): boolean;
  clearSignedOut(account: Account): void;
}

export interface CliSignIn {
  login(account: Account, options: { page?: boolean; away?: boolean }): Promise<SignInStart>;
  loginCode(account: Account, code: string): Promise<{ ok: boolean }>;
  logout(account: Account): Promise<void>;
  cancel(id: string): Promise<void>;
  /** Looks again at the sign-ins that run in terminal windows. */
  settleWindows(): Promise<void>;
  dispose(): Promise<void>;
}

export interface AcpSignIns {
  add(provider: CliProvider, label: string): Promise<AddedAccount>;
  login(account: Account): Promise<SignInStart>;
  /** Whether the PC's own login opens a session; nothing when that stays unknown. */
  probe(provider: CliProvider): Promise<boolean | undefined>;
  dispose(): void;
}

/** Everything about signing coding CLIs in. */
export function signInParts(accounts: AccountsService) {
  return {
    homes: notBuilt<CliAccounts>('CLI homes'),
    cli: notBuilt<CliSignIn>('CLI sign-in'),
    acp: notBuilt<AcpSignIns>('agent sign-in'),
    installer: new CliInstaller(accounts),
    resets: new PlanResets(accounts),
  };
}

/** Google Antigravity and Copilot CLI know only the PC's one login. */
export function ownHomeProvider(provider: string): boolean {
  return ['codex', 'claude', 'gemini-cli', 'kimi-cli', 'grok-cli'].includes(provider);
}
