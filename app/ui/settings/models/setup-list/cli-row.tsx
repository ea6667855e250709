import { type CliProvider, isAcpProvider } from '../../../../../common/models/coding-agents.ts';
import { providerName } from '../../../../../common/models/providers.ts';
import type { DetectedCli } from '../../../../../common/records/detection-report.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { canCall } from '../../../foundation/link/session.ts';
import { hasPlanButton, installHints, planName } from '../accounts/plans.ts';
import { planSignIn } from '../sign-in/plan-sign-in.ts';
import { addLogin } from '../sign-in/row-sign-in.ts';
import type { Detection } from './use-detection.ts';

const actionLabels = {
  'sign-in': 'Sign in',
  add: 'Sign in',
  'add-again': 'Add again',
  check: 'Check again',
  install: 'Install',
};

type CliAction = keyof typeof actionLabels;

interface CliRowProps {
  provider: CliProvider;
  detection: Detection;
  /** Titled by its plan rather than its program. */
  byPlan: boolean;
}

export function CliRow({ provider, detection, byPlan }: CliRowProps) {
  const [busy, run] = useBusyAction();
  const status = cliStatus(
    provider,
    detection.report?.clis.find((cli) => cli.provider === provider),
  );
  const { scanned } = detection;
  const action = canCall('accounts.add') ? status.action : undefined;
  const plan = byPlan && planName(provider);
  const hint = [
    plan && providerName(provider),
    scanned ? status.text : 'Looking…',
    action === 'install' && (busy ? 'installing…' : installHints[provider]),
    // Its plan's button installs it, and stands below with the others.
    scanned && status.missing && hasPlanButton(provider) && `“${planName(provider)}” below installs it`,
  ];

  function act(): unknown {
    if (action === 'check') return detection.scan(true);
    if (action === 'sign-in' && hasPlanButton(provider)) return planSignIn(provider, detection);
    return addLogin(action === 'add-again' ? { provider, detected: true } : { provider });
  }

  return (
    <SettingsRow icon="terminal-window" label={plan || providerName(provider)} hint={hint.filter(Boolean).join(' · ')}>
      {action && (
        // Until the PC was looked through, it only holds its place.
        <Button busy={busy} style={{ visibility: scanned ? undefined : 'hidden' }} onClick={() => run(act)}>
          {actionLabels[action]}
        </Button>
      )}
    </SettingsRow>
  );
}

/** What the row of a coding CLI without an account says, and offers. */
function cliStatus(
  provider: CliProvider,
  cli: DetectedCli | undefined,
): { text: string; action?: CliAction; missing?: boolean } {
  if (!cli?.path)
    return { text: 'Not installed', action: installHints[provider] ? 'install' : undefined, missing: true };
  const status = (text: string, action?: CliAction) => ({
    text: [text, cli.version].filter(Boolean).join(' · '),
    action,
  });
  if (cli.loggedIn === false) return status('Not signed in', 'sign-in');
  if (!cli.loggedIn)
    return isAcpProvider(provider) ? status('Installed', 'add') : status('Installed · sign-in unknown', 'check');
  const signedIn = cli.method ? `Signed in · ${cli.method}` : 'Signed in';
  return cli.dismissed ? status(`${signedIn} · not used by Tamsel`, 'add-again') : status(signedIn);
}
