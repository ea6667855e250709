import { type CliProvider, isAcpProvider } from '../../../../../common/models/coding-agents.ts';
import { providerName } from '../../../../../common/models/providers.ts';
import type { Account } from '../../../../../common/records/account.ts';
import type { DetectedCli, LoginOffer } from '../../../../../common/records/detection-report.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { askChoice } from '../../../controls/layers/ask.ts';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { showToast } from '../../../controls/notices/toasts.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { AccountRow } from '../account-row/account-row.tsx';
import { stateLabel } from '../accounts/account-state.ts';
import { hasPlanButton, installHints, planName, sharedPlanHint } from '../accounts/plans.ts';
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
    const offered = hasPlanButton(provider) || (!connections && installHints[provider] !== undefined);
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

type CliAction = keyof typeof actionLabels;

interface CliStatus {
  text: string;
  action?: CliAction;
  missing?: boolean;
}

interface CliRowProps {
  provider: CliProvider;
  detection: Detection;
  /** Titled by its plan rather than its program. */
  byPlan: boolean;
}

function CliRow({ provider, detection, byPlan }: CliRowProps) {
  const [busy, run] = useBusyAction();
  const { report, scanned } = detection;
  const status: CliStatus =
    scanned && !report
      ? { text: 'Could not be looked for', action: 'check' }
      : cliStatus(
          provider,
          report?.clis.find((cli) => cli.provider === provider),
        );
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
function cliStatus(provider: CliProvider, cli: DetectedCli | undefined): CliStatus {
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

function FoundSignInRow({ offer, detection }: { offer: LoginOffer; detection: Detection }) {
  const [busy, run] = useBusyAction();
  const { key, provider, email, where, declined } = offer;
  const name = providerName(provider);
  const method = detection.report?.clis.find((cli) => cli.provider === provider)?.method;
  const here = method ? `${method} login` : pcText('signed in on this PC');
  const who = email ?? (where === 'this-pc' ? here : pcText('signed in in another company on this PC'));

  async function take(): Promise<void> {
    const place = await askWhere(offer);
    if (!place) return;
    const account = await rpc.call('accounts.useFound', { key, thisPcOnly: place === 'pc' });
    await detection.scan();
    const body = place === 'pc' ? pcText('Used on this PC only.') : 'Used on all PCs of this company.';
    showToast({ title: `${name}: ${stateLabel(account)}`, body });
  }

  async function decline(): Promise<void> {
    await rpc.call('accounts.declineFound', { key });
    await detection.scan();
    showToast({ title: `${name} not used here`, body: pcText('Still signed in on this PC.') });
  }

  return (
    <SettingsRow
      icon="terminal-window"
      label={declined ? `Not used here: ${name} (${who})` : `Found: ${name} (${who}) – use in this company?`}
      hint={
        declined
          ? pcText('You removed this sign-in or chose not to use it in this company. It stays on this PC.')
          : "Not used, and not shared with this company's other PCs, until you say Use."
      }
    >
      {!declined && (
        <Button variant="ghost" disabled={busy} onClick={() => run(decline)}>
          Not here
        </Button>
      )}
      <Button variant={declined ? 'secondary' : 'primary'} disabled={busy} onClick={() => run(take)}>
        Use
      </Button>
    </SettingsRow>
  );
}

function askWhere({ provider, email, where, declined }: LoginOffer): Promise<string | undefined> {
  const elsewhere = declined
    ? pcText('The sign‑in is on this PC.')
    : pcText('Another company on this PC made this sign‑in.');
  const origin = where === 'this-pc' ? pcText('It is signed in on this PC.') : elsewhere;
  return askChoice({
    title: `Use ${providerName(provider)} in this company?`,
    body: `${email ? `Login: ${email}. ` : ''}${origin} Where should it be used?`,
    choices: [
      {
        value: 'company',
        label: 'On all PCs of this company',
        hint: sharedPlanHint,
      },
      {
        value: 'pc',
        label: pcText('Only on this PC'),
        hint: "The company's other PCs get neither the account nor the sign‑in",
      },
    ],
    value: 'company',
    confirmLabel: 'Use',
  });
}
