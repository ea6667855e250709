import { effect, untracked } from '@preact/signals';
import { themeShade } from '../boot/theme.ts';
import { settingsValue } from '../data/settings.ts';
import { hostFacts } from '../foundation/hosts.ts';
import { onNative } from '../foundation/link/native/native-port.ts';
import { route } from '../foundation/routes/router.ts';
import { phoneProfile } from '../frame/profile/phone-profile.ts';
import { sendBarColours } from './bar-colours.ts';
import { companySection, phonePcName, statusLine } from './company-menu.tsx';
import { type PhoneStatus, phoneCompanies, phoneStatus, readCompanies, readStatus } from './host-facts.ts';
import { sendProfileCard } from './profile-card.ts';

/** What the page and the phone's app tell each other about the app itself. */
export function wirePhoneHost(): void {
  onNative('companies', (message) => (phoneCompanies.value = readCompanies(message)));
  onNative('status', (message) => (phoneStatus.value = readStatus(message)));
  effect(() => {
    hostFacts.value = { pc: phonePcName(), limit: phoneStatus.value?.limit, tooOld: tooOldText(phoneStatus.value) };
  });
  effect(() => {
    phoneProfile.value = { status: statusLine(), companies: companySection() };
  });

  onNative('port', () => {
    sendBarColours(true);
    void sendProfileCard(settingsValue.peek()?.profile, true);
  });
  onNative('resume', () => sendBarColours(true));
  effect(() => {
    void [themeShade.value, route.value];
    untracked(sendBarColours);
  });
  settingsValue.subscribe((settings) => void sendProfileCard(settings?.profile));
}

function tooOldText(status: PhoneStatus | null): string | undefined {
  if (!status?.floor) return undefined;
  const { side, pc, app } = status.floor;
  if (side === 'pc') return `Update Tamsel on ${pc} – it is older than this app`;
  return `This app is older than ${pc}${app ? ` (Tamsel ${app})` : ''} – update it`;
}
