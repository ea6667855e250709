import { settingsValue } from '../../data/settings.ts';
import { AppearanceSection } from './appearance-section.tsx';
import { BehaviorSection } from './behavior-section.tsx';
import { CompaniesSection } from './companies-section.tsx';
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
      <CompaniesSection />
    </>
  );
}
