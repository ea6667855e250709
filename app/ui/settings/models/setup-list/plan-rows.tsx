import type { CliProvider } from '../../../../../common/models/coding-agents.ts';
import type { Account } from '../../../../../common/records/account.ts';
import { AccountRow } from '../account-row/account-row.tsx';
import { hasPlanButton, installHints, planName } from '../accounts/plans.ts';
import { CliRow } from './cli-row.tsx';
import { FoundSignInRow } from './found-sign-in-row.tsx';
import type { Detection } from './use-detection.ts';

interface PlanRowsProps {
  provider: CliProvider;
  /** All accounts, in their order. */
  accounts: readonly Account[];
  running: Record<string, number>;
  detection: Detection;
  connections: boolean;
}

/** The rows of one coding CLI: its logins and the ones found on this PC, or else the CLI itself. */
export function PlanRows({ provider, accounts, running, detection, connections }: PlanRowsProps) {
  const { clis = [], found = [] } = detection.report ?? {};
  const logins = accounts.filter((account) => account.provider === provider && account.auth === 'cli');
  const offers = found.filter((offer) => offer.provider === provider);
  if (logins.length + offers.length === 0) {
    const cli = clis.find((one) => one.provider === provider);
    // The plan's button says the same.
    if (connections && hasPlanButton(provider) && !cli?.loggedIn) return null;
    const offered = hasPlanButton(provider) || (!connections && provider in installHints);
    return offered || cli?.path ? <CliRow provider={provider} detection={detection} byPlan={connections} /> : null;
  }
  return (
    <>
      {logins.map((account) => (
        <AccountRow
          key={account.id}
          account={account}
          siblings={logins}
          running={running[account.id]}
          title={connections ? planName(provider, account.label) : undefined}
        />
      ))}
      {offers.map((offer) => (
        <FoundSignInRow key={offer.key} offer={offer} detection={detection} />
      ))}
    </>
  );
}
