import { useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import { Button } from '../../controls/button.tsx';
import { Switch } from '../../controls/choices/switch.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { systemInfo, updateState } from '../../data/load/store-state.ts';
import { preferences } from '../../data/settings.ts';
import { desktopApi } from '../../foundation/hosts.ts';
import { canCall } from '../../foundation/link/session.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { saveSettings } from '../save-settings.ts';
import { updateAction, updateStatusText } from './update-texts.ts';

export function VersionRow() {
  const update = updateState.value;
  const [failure, setFailure] = useState('');
  const action = isPcWindow ? updateAction(update, failure) : undefined;
  const apply = desktopApi?.updates?.apply;
  const status = updateStatusText(update, systemInfo.value?.packaged);
  const hint = [status, action?.hint, !isPcWindow && installHint()].filter(Boolean).join(' · ');

  function press(act: () => Promise<unknown>): void {
    setFailure('');
    act().catch((error) => setFailure(errorText(error)));
  }

  return (
    <SettingsRow label={`Version ${systemInfo.value?.version ?? update?.version ?? '–'}`} hint={hint}>
      {action && apply && (
        <Button variant={action.primary ? 'primary' : 'secondary'} onClick={() => press(apply)}>
          {action.label}
        </Button>
      )}
    </SettingsRow>
  );
}

/** How the PC gets an update that a browser cannot install. */
function installHint(): string | undefined {
  const { status = '', needsPassword } = updateState.value ?? {};
  if (!['available', 'downloading', 'downloaded', 'error'].includes(status)) return undefined;
  if (needsPassword) return 'Install it on your PC: it asks for the password there';
  if (preferences.value.autoDownloadUpdates) return 'Your PC installs it by itself when idle';
  return 'Turn on Download updates automatically, and your PC installs it when idle';
}

export function AutoDownloadRow() {
  const update = updateState.value;
  if (isPcWindow ? !update : !canCall('settings.update')) return null;
  const isDevelopment = isPcWindow ? update?.status === 'development' : !systemInfo.value?.packaged;
  const quietRestart = isPcWindow ? 'Restarts only when you are idle' : 'On your PC: restarts only when you are idle';
  const label = 'Download updates automatically';
  return (
    <SettingsRow
      label={label}
      hint={update?.needsPassword ? 'Installing waits for your click and password' : quietRestart}
      disabled={isDevelopment}
    >
      <Switch
        label={label}
        checked={preferences.value.autoDownloadUpdates}
        disabled={isDevelopment}
        onChange={(on) => saveSettings({ preferences: { autoDownloadUpdates: on } })}
      />
    </SettingsRow>
  );
}
