import { Button } from '../../controls/button.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { updateSettings } from '../../data/settings.ts';
import { canCall } from '../../foundation/link/session.ts';

/** Asks for the yes without which no key that is billed per use may run. */
export function PaidUseRow() {
  const allow = () => runOrNotify(() => updateSettings({ routing: { allowPaidFallback: true } }), 'Could not save');
  return (
    <SettingsRow label="This key is billed per use. Allow Tamsel to use it?">
      <Button variant="primary" disabled={!canCall('settings.update')} onClick={allow}>
        Yes
      </Button>
    </SettingsRow>
  );
}
