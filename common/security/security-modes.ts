import type { SettingsPatch } from '../settings/settings.ts';
import { defaultSecurity, type SecurityMode, type SecuritySettings } from './security-settings.ts';

export const modeCards: Record<SecurityMode, { title: string; summary: string; description: string }> = {
  trust: {
    title: 'Trust AI',
    summary:
      'Agents can use your files, apps, phone and saved logins without asking. They follow your agreements when sending, posting or spending in your name. What fails in Tamsel they report to its maker, in their own words.',
    description:
      'Without asking, agents change files anywhere your account can, run commands, use your apps, browser, phone and stored passwords, and message, post and spend money in your name. Written agreements guide them; you can change them in Settings › Security.',
  },
  secure: {
    title: 'Secure',
    summary:
      'Agents work freely in their own folders. Tamsel asks before they use other files, apps or saved logins, and blocks recognised payments.',
    description:
      'Without asking, agents work in their own folders, search the web and hire, change or archive agents. The app asks before they use your other files, commands, apps, your phone, stored passwords, messages through connected apps or a new website. On a website you have allowed, the app still asks before a send or post button it recognises, but not before other clicks. It blocks stored cards and buttons that surely pay or order, and asks before one that may.',
  },
};

/** A mode chosen in the first run. An update merges key by key, so what the defaults leave out is reset by name. */
export function modeChoicePatch(
  stored: Partial<SecuritySettings> | undefined,
  mode: SecurityMode,
): SettingsPatch['security'] {
  if (stored?.mode === mode) return undefined;
  return { ...defaultSecurity(mode), pcUse: null, feedback: null, otherPcs: 'yes', webDomains: [] };
}
