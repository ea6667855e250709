import { providerName } from '../../../../../common/models/providers.ts';
import type { LoginOffer } from '../../../../../common/records/detection-report.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { askChoice } from '../../../controls/layers/ask.ts';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { showToast } from '../../../controls/notices/toasts.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { stateLabel } from '../accounts/account-state.ts';
import type { Detection } from './use-detection.ts';

export function FoundSignInRow({ offer, detection }: { offer: LoginOffer; detection: Detection }) {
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
        hint: 'The account and its sign‑in go to every PC of this company',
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
