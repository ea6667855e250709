import type { AccountsService } from '../accounts-service.ts';
import { CliInstaller } from '../installs/cli-installer.ts';
import { PlanResets } from '../plan-resets.ts';
import { AcpSignIns } from './acp-sign-ins.ts';
import { CliSignIn } from './cli/cli-sign-in.ts';
import { CliAccounts } from './homes/cli-accounts.ts';

/** Everything about signing coding CLIs in. */
export function signInParts(accounts: AccountsService) {
  return {
    homes: new CliAccounts(accounts),
    cli: new CliSignIn(accounts),
    acp: new AcpSignIns(accounts),
    installer: new CliInstaller(accounts),
    resets: new PlanResets(accounts),
  };
}
