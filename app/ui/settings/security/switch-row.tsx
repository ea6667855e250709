import type { ComponentChildren } from 'preact';
import { permissionLabels } from '../../../../common/security/security-settings.ts';
import { Segmented } from '../../controls/choices/segmented.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { pcText } from '../../foundation/pc-text.ts';
import { canEditSettings } from '../settings-lock.ts';
import { changeSecurity, currentSecurity } from './change-security.ts';
import { FocusArea, LockButton, useGuardedChange } from './guarded-change.tsx';
import { confirmText } from './rules/agreements.ts';
import type { SwitchKey } from './rules/switches.ts';
import { closedMoneyHint, optionLabel, switchHint, switchOptions, switchValue } from './rules/switches.ts';

interface SwitchRowProps {
  name: SwitchKey;
  /** What holds until the person chooses, where that is not the same on every PC. */
  unset?: string;
  /** They stand under the switch. */
  children?: ComponentChildren;
}

export function SwitchRow({ name, unset, children }: SwitchRowProps) {
  const section = currentSecurity();
  const { mode } = section;
  const label = pcText(permissionLabels[name]);
  const value = (section[name] === undefined && unset) || switchValue(section, name);
  const closed = name === 'money' && mode === 'secure';
  const guard = useGuardedChange(name === 'money');

  if (closed || !canEditSettings())
    return (
      <SettingsRow label={label} hint={closed ? closedMoneyHint : switchHint(mode, name, value)} below={children}>
        <span class="muted">{closed ? 'Closed in Secure mode' : optionLabel(name, value)}</span>
      </SettingsRow>
    );

  function choose(chosen: string): void {
    void changeSecurity({ [name]: chosen });
    guard.lock();
  }

  const confirming = guard.state === 'confirm';
  const hint = confirming ? <span role="alert">{confirmText(mode, 'money')}</span> : switchHint(mode, name, value);
  return (
    <SettingsRow label={label} hint={hint} below={children}>
      <FocusArea class="guarded" onLeave={guard.lock}>
        <Segmented
          label={label}
          value={value}
          options={switchOptions(name)}
          disabled={guard.state !== 'open'}
          onChange={choose}
        />
        <LockButton guard={guard} />
      </FocusArea>
    </SettingsRow>
  );
}
