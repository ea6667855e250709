import { Switch } from '../../controls/choices/switch.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { updateSettings } from '../../data/settings.ts';
import { canEditSettings, settingsLockNote } from '../settings-lock.ts';

const label = 'Share in the public library';
const checkedFirst =
  'Each text is checked for secrets, paths, e-mail addresses and internal names first; what fails a check stays here. Off: nothing is shared, the agents still read the library.';

export function LibrarySharing({ shared }: { shared: boolean }) {
  const [, run] = useBusyAction();
  const turn = (publish: boolean) =>
    run(() => updateSettings({ library: { publish } }), 'Could not change the sharing');
  return (
    <SettingsGroup
      title="Public library"
      hint="Skills and notes your agents find worth sharing go to the public library on GitHub for everyone (public, CC0)"
    >
      <SettingsRow label={label} hint={canEditSettings() ? checkedFirst : settingsLockNote()}>
        {canEditSettings() ? (
          <Switch label={label} checked={shared} onChange={turn} />
        ) : (
          <span class="muted">{shared ? 'On' : 'Off'}</span>
        )}
      </SettingsRow>
    </SettingsGroup>
  );
}
