import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { settingsValue } from '../../data/settings.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { AppearanceSection } from './appearance-section.tsx';
import { BehaviorSection } from './behavior-section.tsx';
import { NotificationsSection } from './notifications-section.tsx';
import { ProfileSection } from './profile-section.tsx';

export function GeneralPage() {
  const settings = settingsValue.value;
  if (!settings) return null;
  return (
    <>
      <ProfileSection profile={settings.profile} />
      <AppearanceSection theme={settings.preferences.theme} />
      <NotificationsSection notifications={settings.notifications} />
      <BehaviorSection preferences={settings.preferences} pace={settings.pointer?.pace} />
      {!isPcWindow && (
        <SettingsGroup title="Companies">
          <SettingsRow label="Companies are managed on the PC" />
        </SettingsGroup>
      )}
    </>
  );
}
