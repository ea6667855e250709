import type { OptionalPushKind } from '../../../../common/notice-kinds.ts';
import type { Settings } from '../../../../common/settings/settings.ts';
import { Switch } from '../../controls/choices/switch.tsx';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { pcText } from '../../foundation/pc-text.ts';
import { saveSettings } from '../save-settings.ts';
import { canEditSettings, settingsLockNote } from '../settings-lock.ts';
import { QuietHoursRow } from './quiet-hours-row.tsx';

type Notifications = Settings['notifications'];

const optional: Readonly<Record<OptionalPushKind, { label: string; hint: string }>> = {
  reply: { label: 'Replies', hint: 'Also notifies you when an agent has answered' },
  done: { label: 'Finished work', hint: 'Also notifies you when an agent has finished a task' },
};
const optionalKinds = Object.keys(optional) as OptionalPushKind[];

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
      {optionalKinds.map((kind) => (
        <SettingsRow key={kind} {...optional[kind]}>
          <Switch
            label={optional[kind].label}
            checked={notifications.enabled && notifications.pushFor.includes(kind)}
            disabled={!editable}
            onChange={(on) => saveSettings({ notifications: withKind(notifications, kind, on) })}
          />
        </SettingsRow>
      ))}
      <QuietHoursRow hours={notifications.quietHours} />
      <SettingsRow
        label={pcText('While an agent uses this PC')}
        hint="A line at the bottom says who and what, with Watch to open the screen"
      >
        {toggle('computerUse', pcText('Show a line while an agent uses this PC'))}
      </SettingsRow>
    </SettingsGroup>
  );
}

/** Where an earlier version has turned both off together, only the wanted one comes back. */
function withKind({ enabled, pushFor }: Notifications, kind: OptionalPushKind, on: boolean): Partial<Notifications> {
  const others = pushFor.filter((other) => other !== kind && (enabled || !Object.hasOwn(optional, other)));
  return on ? { enabled: true, pushFor: [...others, kind] } : { pushFor: others };
}
