import type { CliProvider } from '../../../../../common/models/providers.ts';
import { isAcpEngine } from '../../../../../common/models/providers.ts';
import type { DetectedCli } from '../../../../../common/records/detection-report.ts';
import { installHints } from '../accounts/plans.ts';

type CliAction = 'sign-in' | 'add-again' | 'add' | 'check' | 'install';

/** What the row of a coding CLI without an account says, and offers. */
export function cliStatus(provider: CliProvider, cli: DetectedCli | undefined): { text: string; action?: CliAction } {
  if (!cli?.path) return { text: 'Not installed', action: installHints[provider] ? 'install' : undefined };
  const status = (text: string, action?: CliAction) => ({
    text: [text, cli.version].filter(Boolean).join(' · '),
    action,
  });
  if (cli.loggedIn === false) return status('Not signed in', 'sign-in');
  if (!cli.loggedIn)
    return isAcpEngine(provider) ? status('Installed', 'add') : status('Installed · sign-in unknown', 'check');
  const signedIn = cli.method ? `Signed in · ${cli.method}` : 'Signed in';
  return cli.dismissed ? status(`${signedIn} · not used by Tamsel`, 'add-again') : status(signedIn);
}
