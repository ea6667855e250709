import { settingsValue } from '../../data/settings.ts';
import { session } from '../../foundation/link/session.ts';
import { AppearanceSection } from './appearance-section.tsx';
import { BehaviorSection, PhoneBehavior } from './behavior-section.tsx';
import { CompaniesSection } from './companies-section.tsx';
import { NotificationsSection } from './notifications-section.tsx';
import { ProfileSection } from './profile-section.tsx';

export function GeneralPage() {
  const settings = settingsValue.value;
  if (!settings) return null;
  // The rest is the owner's, of their PC and their notices.
  const isColleague = session.value?.kind === 'person';
  return (
    <>
      <ProfileSection profile={settings.profile} />
      <AppearanceSection theme={settings.preferences.theme} />
      {!isColleague && <NotificationsSection notifications={settings.notifications} />}
      {isColleague ? (
        <PhoneBehavior />
      ) : (
        <BehaviorSection preferences={settings.preferences} pace={settings.pointer?.pace} />
      )}
      <CompaniesSection />
    </>
  );
}
