import type { Settings } from '../../../../common/settings/settings.ts';
import { Switch } from '../../controls/choices/switch.tsx';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { saveSettings } from '../save-settings.ts';
import { canEditSettings, settingsLockNote } from '../settings-lock.ts';
import { QuietHoursRow } from './quiet-hours-row.tsx';

type Notifications = Settings['notifications'];

const usual: Notifications['pushFor'] = ['reply', 'done'];

export function NotificationsSection({ notifications }: { notifications: Notifications }) {
  const editable = canEditSettings();
  const toggle = (key: 'sound' | 'computerUse', label: string) => (
    <Switch
      label={label}
      checked={notifications[key]}
      disabled={!editable}
      onChange={(on) => saveSettings({ notifications: { [key]: on } })}
    />
  );
  return (
    <SettingsGroup title="Notifications" hint={!editable && settingsLockNote()}>
      <SettingsRow label="Sound" hint="To-dos for you, blockers and important messages always arrive">
        {toggle('sound', 'Sound')}
      </SettingsRow>
      <SettingsRow label="Replies and finished work" hint="Also notifies you when an agent has answered or finished">
        <Switch
          label="Replies and finished work"
          checked={notifications.enabled && usual.every((kind) => notifications.pushFor.includes(kind))}
          disabled={!editable}
          onChange={(on) => {
            const others = notifications.pushFor.filter((kind) => !usual.includes(kind));
            return saveSettings({
              notifications: on ? { enabled: true, pushFor: [...others, ...usual] } : { pushFor: others },
            });
          }}
        />
      </SettingsRow>
      <QuietHoursRow hours={notifications.quietHours} />
      <SettingsRow
        label="While an agent uses this PC"
        hint="A line at the bottom says who and what, with Watch to open the screen"
      >
        {toggle('computerUse', 'Show a line while an agent uses this PC')}
      </SettingsRow>
    </SettingsGroup>
  );
}
