import {
  isChosen,
  listedKinds,
  newerKinds,
  type OptionalKind,
  optionalKinds,
  optionalNotices,
  optionalWords,
} from '../../../../common/notice-kinds.ts';
import type { Settings } from '../../../../common/settings/settings.ts';
import { capitalized } from '../../../../common/text/cut-text.ts';
import { usualNight } from '../../../../common/time/time-window.ts';
import { Switch } from '../../controls/choices/switch.tsx';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { updateSettings } from '../../data/settings.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { HoursFields } from '../hours-fields.tsx';
import { saveSettings } from '../save-settings.ts';
import { settingLabel } from '../setting-rows.ts';
import { canEditSettings, settingsLockNote } from '../settings-lock.ts';

type Notifications = Settings['notifications'];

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
    <SettingsGroup
      title={settingLabel('notifications.enabled', 'notifications.pushFor')}
      hint={!editable && settingsLockNote()}
    >
      <SettingsRow
        label={settingLabel('notifications.sound')}
        hint="To-dos for you, blockers and important messages always arrive"
      >
        {toggle('sound', settingLabel('notifications.sound'))}
      </SettingsRow>
      {optionalKinds.map((kind) => (
        <SettingsRow key={kind} label={optionalNotices[kind].label} hint={optionalNotices[kind].hint}>
          <Switch
            label={optionalNotices[kind].label}
            checked={isChosen(notifications, kind)}
            disabled={!editable}
            onChange={(on) => saveSettings({ notifications: withKind(notifications, kind, on) })}
          />
        </SettingsRow>
      ))}
      <QuietHoursRow hours={notifications.quietHours} />
      <SettingsRow
        label={settingLabel('notifications.computerUse')}
        hint="A line at the bottom says who and what, with Watch to open the screen"
      >
        {toggle('computerUse', pcText('Show a line while an agent uses this PC'))}
      </SettingsRow>
    </SettingsGroup>
  );
}

/** Where an earlier version has turned both off together, only the wanted one comes back. */
function withKind(notifications: Notifications, kind: OptionalKind, on: boolean): Partial<Notifications> {
  const wanted: string[] = optionalKinds.filter((other) => (other === kind ? on : isChosen(notifications, other)));
  const others = notifications.pushFor.filter((other) => !Object.hasOwn(optionalNotices, other));
  return {
    ...(on && { enabled: true }),
    pushFor: [...others, ...listedKinds.filter((listed) => wanted.includes(listed))],
    ...Object.fromEntries(newerKinds.map((newer) => [newer, wanted.includes(newer)])),
  };
}

function QuietHoursRow({ hours }: { hours: Notifications['quietHours'] }) {
  return (
    <SettingsRow
      label={settingLabel('notifications.quietHours.from', 'notifications.quietHours.to')}
      hint={`${capitalized(optionalWords)} don’t notify you outside the app then, and agents’ calls make no sound`}
    >
      {hours && (
        <HoursFields
          hours={hours}
          labels={{ from: 'Quiet from', to: 'Quiet until' }}
          save={(quietHours) => updateSettings({ notifications: { quietHours } })}
        />
      )}
      <Switch
        label={settingLabel('notifications.quietHours.from', 'notifications.quietHours.to')}
        checked={hours !== undefined}
        disabled={!canEditSettings()}
        onChange={(on) => saveSettings({ notifications: { quietHours: on ? usualNight : null } })}
      />
    </SettingsRow>
  );
}
