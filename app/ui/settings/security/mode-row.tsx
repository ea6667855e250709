import { modeCards } from '../../../../common/security/security-modes.ts';
import type { SecurityMode } from '../../../../common/security/security-settings.ts';
import { securityModes } from '../../../../common/security/security-settings.ts';
import { Segmented } from '../../controls/choices/segmented.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { canEditSettings, settingsLockNote } from '../settings-lock.ts';
import { changeMode } from './change-security.ts';
import { FocusArea, LockButton, useGuardedChange } from './guarded-change.tsx';
import { confirmText } from './rules/agreements.ts';
import { modeHints } from './rules/switches.ts';

export function ModeRow({ mode }: { mode: SecurityMode }) {
  const guard = useGuardedChange(true);
  const [busy, run] = useBusyAction();

  if (!canEditSettings())
    return (
      <SettingsRow label="Mode" hint={settingsLockNote()}>
        <span class="muted">{modeCards[mode].title}</span>
      </SettingsRow>
    );

  async function choose(target: SecurityMode): Promise<void> {
    await run(() => changeMode(target), 'Could not change the mode');
    guard.lock();
  }

  const options = securityModes.map((value) => ({
    value,
    label: `${value === mode ? '✓ ' : ''}${modeCards[value].title}`,
  }));
  const hint = guard.state === 'confirm' ? <span role="alert">{confirmText(mode, 'mode')}</span> : modeHints[mode];
  return (
    <SettingsRow label="Mode" hint={hint} reserve={2}>
      <FocusArea class="guarded" onLeave={() => busy || guard.lock()}>
        <Segmented
          label="Mode"
          value={mode}
          options={options}
          disabled={busy || guard.state !== 'open'}
          onChange={choose}
        />
        <LockButton guard={guard} busy={busy} />
      </FocusArea>
    </SettingsRow>
  );
}
