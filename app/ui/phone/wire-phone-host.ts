import { effect, untracked } from '@preact/signals';
import { themeShade } from '../boot/theme.ts';
import { settingsValue } from '../data/settings.ts';
import { hostFacts } from '../foundation/hosts.ts';
import { nativePost, onNative } from '../foundation/link/native/native-port.ts';
import { route } from '../foundation/routes/router.ts';
import { phoneProfile } from '../frame/profile/phone-profile.ts';
import { companySection, phonePcName, statusLine } from './company-menu.tsx';
import { type PhoneStatus, phoneCompanies, phoneStatus, readCompanies, readStatus } from './host-facts.ts';
import { sendProfileCard } from './profile-card.ts';

let lastSent = '';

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

// The phone's app draws the bars above and below the page, in the colours of what they touch.

/** Sends them once the next frame is drawn, if they have changed or are `wanted` again. */
function sendBarColours(wanted = false): void {
  requestAnimationFrame(() => {
    const colours = barColours();
    const key = `${colours.top}|${colours.bottom}`;
    if ((wanted || key !== lastSent) && nativePost({ t: 'colors', ...colours })) lastSent = key;
  });
}

function barColours(): { top: string; bottom: string } {
  const shell = document.querySelector('.mobile-shell');
  const at = (y: number) => document.elementFromPoint(innerWidth / 2, y);
  return {
    top: groundOf(shell?.querySelector('.frame-header') ?? at(1)),
    bottom: groundOf(shell?.querySelector('.tab-bar') ?? at(innerHeight - 1)),
  };
}

function groundOf(element: Element | null): string {
  for (let at = element; at; at = at.parentElement) {
    const colour = getComputedStyle(at).backgroundColor;
    if (!isClear(colour)) return colour;
  }
  const page = getComputedStyle(document.body).backgroundColor;
  return isClear(page) ? '#ffffff' : page;
}

function isClear(colour: string): boolean {
  return /^$|^transparent$|^rgba\(.*, 0\)$|\/ 0\)$/.test(colour);
}
