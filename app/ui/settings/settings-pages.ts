import type { FunctionComponent } from 'preact';
import type { IconName } from '../controls/icon-names.ts';
import { Lazy } from '../controls/lazy.tsx';
import { feedbackAvailable } from '../feedback/feedback-receiver.ts';
import { canCall } from '../foundation/link/session.ts';
import type { EntryBase } from './open-data-entry.ts';

interface PageDefinition {
  title: string;
  icon: IconName;
  /** The page is shown to those who may call all of these. */
  requires: Parameters<typeof canCall>[0][];
  offered?(): boolean;
  view: Lazy<FunctionComponent>;
  /** What holds the page's settings in the data folder or the workspace. */
  file?: { path: string; base?: EntryBase; label: string };
}

const settingsFile = { path: 'settings.json', label: 'Open settings.json' };

/** In the order of the list and of the palette; the first is the default. Settings are offered once a page stands here. */
const pages = {
  general: {
    title: 'General',
    icon: 'gear-six',
    requires: ['settings.get'],
    view: new Lazy(async () => (await import('./general/general-page.tsx')).GeneralPage),
    file: settingsFile,
  },
  models: {
    title: 'Models',
    icon: 'cpu',
    requires: ['accounts.detect'],
    view: new Lazy(async () => (await import('./models/providers-page.tsx')).ProvidersPage),
    file: settingsFile,
  },
  calls: {
    title: 'Calls',
    icon: 'phone',
    requires: ['calls.audioPort'],
    view: new Lazy(async () => (await import('./calls/calls-page.tsx')).CallsSettingsPage),
    file: settingsFile,
  },
  calendar: {
    title: 'Calendar',
    icon: 'calendar-blank',
    requires: ['calendar.sources'],
    view: new Lazy(async () => (await import('./calendar/calendar-page.tsx')).CalendarPage),
    file: settingsFile,
  },
  scheduled: {
    title: 'Scheduled',
    icon: 'clock',
    requires: ['schedules.list'],
    view: new Lazy(async () => (await import('./scheduled/scheduled-page.tsx')).ScheduledPage),
  },
  secrets: {
    title: 'Secrets',
    icon: 'key',
    requires: ['secrets.list'],
    view: new Lazy(async () => (await import('./secrets/secrets-page.tsx')).SecretsPage),
    file: { path: 'secrets', label: 'Open the catalog' },
  },
  security: {
    title: 'Security',
    icon: 'shield-check',
    requires: ['security.topics'],
    view: new Lazy(async () => (await import('./security/security-page.tsx')).SecurityPage),
    file: settingsFile,
  },
  ai: {
    title: 'AI',
    icon: 'file-text',
    requires: ['texts.company'],
    view: new Lazy(async () => (await import('./ai/texts-page.tsx')).TextsPage),
    file: { path: 'prompts', label: 'Open prompts' },
  },
  apps: {
    title: 'Apps',
    icon: 'squares-four',
    requires: ['apps.list'],
    view: new Lazy(async () => (await import('./apps/apps-page.tsx')).AppsPage),
    file: { path: 'connectors', label: 'Open connectors' },
  },
  skills: {
    title: 'Skills',
    icon: 'lightbulb',
    requires: ['skills.list'],
    view: new Lazy(async () => (await import('./skills/skills-page.tsx')).SkillsPage),
  },
  devices: {
    title: 'Devices',
    icon: 'monitor',
    // A colleague's phone finds itself there, and no other device.
    requires: ['session.info'],
    view: new Lazy(async () => (await import('./devices/devices-page.tsx')).DevicesPage),
    file: settingsFile,
  },
  feedback: {
    title: 'Feedback',
    icon: 'megaphone',
    requires: ['session.info'],
    offered: feedbackAvailable,
    view: new Lazy(async () => (await import('./reports/feedback-page.tsx')).FeedbackPage),
  },
  about: {
    title: 'About',
    icon: 'info',
    requires: ['system.root'],
    view: new Lazy(async () => (await import('./about/about-page.tsx')).AboutPage),
  },
} satisfies Record<string, PageDefinition>;

export type SettingsPageId = keyof typeof pages;
export type SettingsPage = PageDefinition & { id: SettingsPageId };

export const settingsPages = Object.entries<PageDefinition>(pages).map(
  ([id, page]): SettingsPage => ({ id: id as SettingsPageId, ...page }),
);

export function allowedPages(): SettingsPage[] {
  return settingsPages.filter(({ requires, offered }) => requires.every(canCall) && (offered?.() ?? true));
}

/** Also one that is closed here: texts name it, and it says why. */
export function pageForSection(section: string | undefined): SettingsPage | undefined {
  const [first] = allowedPages();
  return first && (settingsPages.find(({ id, offered }) => id === section && (offered?.() ?? true)) ?? first);
}
