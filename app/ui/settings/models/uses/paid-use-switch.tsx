import { billingClass } from '../../../../../common/models/accounts/billing-class.ts';
import type { Account } from '../../../../../common/records/account.ts';
import type { Settings } from '../../../../../common/settings/settings.ts';
import { Switch } from '../../../controls/choices/switch.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { updateSettings } from '../../../data/settings.ts';
import { canCall } from '../../../foundation/link/session.ts';

interface PaidUseSwitchProps {
  accounts: readonly Account[];
  routing: Settings['routing'];
}

/** Takes back what "Allow" and "Yes" gave elsewhere. Left out where nothing could cost money. */
export function PaidUseSwitch({ accounts, routing: { allowPaidFallback: on } }: PaidUseSwitchProps) {
  if (!on && accounts.every((account) => billingClass(account) === 'free')) return null;
  const allow = (allowPaidFallback: boolean) =>
    runOrNotify(() => updateSettings({ routing: { allowPaidFallback } }), 'Could not save');
  return (
    <SettingsRow
      label="Paid use"
      hint="Agents may work at extra cost, such as over an API key that is billed per use – otherwise that work waits"
    >
      <Switch label="Paid use" checked={on} disabled={!canCall('settings.update')} onChange={allow} />
    </SettingsRow>
  );
}
