import type { FunctionComponent } from 'preact';
import { providerNames } from '../../../common/models/providers.ts';
import { permissionLabels } from '../../../common/security/security-settings.ts';
import type { HeldList } from '../controls/hooks/use-list.ts';
import type { IconName } from '../controls/icon-names.ts';
import { Lazy } from '../controls/lazy.tsx';
import { appList, calendarSourceList, secretGroupList, secretList, skillList } from '../data/lists.ts';
import { accountList } from '../data/models.ts';
import { feedbackAvailable } from '../feedback/feedback-receiver.ts';
import { canCall } from '../foundation/link/session.ts';
import type { EntryBase } from './open-data-entry.ts';

export interface SettingsPage {
  id: string;
  title: string;
  icon: IconName;
  keywords: string[];
  /** The page is shown to those who may call all of these. */
  requires: Parameters<typeof canCall>[0][];
  offered?(): boolean;
  view: Lazy<FunctionComponent>;
  /** What holds the page's settings in the data folder or the workspace. */
  file?: { path: string; base?: EntryBase; label: string };
  /** The names of what the page lists, by which the search finds it too. */
  holdings?(): (string | undefined)[];
  /** The lists that `holdings` reads; they are loaded only while a search runs. */
  lists?: Pick<HeldList<unknown>, 'hold'>[];
}

const settingsFile = { path: 'settings.json', label: 'Open settings.json' };

/** In the order of the list and of the palette; the first is the default. Settings are offered once a page stands here. */
export const settingsPages: SettingsPage[] = [
  {
    id: 'general',
    title: 'General',
    icon: 'gear-six',
    keywords: [
      'profile',
      'your name',
      'company',
      'photo',
      'appearance',
      'theme',
      'dark',
      'labels size',
      'text size',
      'notifications',
      'sound',
      'while an agent uses this PC',
      'behavior',
      'start at login',
      'keep this PC awake',
      'wait when memory is low',
      'pointer speed',
      'enter sends',
      'companies',
    ],
    requires: ['settings.get'],
    view: new Lazy(async () => (await import('./general/general-page.tsx')).GeneralPage),
    file: settingsFile,
  },
  {
    id: 'models',
    title: 'Models',
    icon: 'cpu',
    keywords: [
      'AI providers',
      'accounts',
      'plans',
      'API keys',
      'local servers',
      'limits',
      'usage',
      'uses',
      'cost',
      ...Object.values(providerNames),
    ],
    requires: ['accounts.detect'],
    view: new Lazy(async () => (await import('./models/providers-page.tsx')).ProvidersPage),
    file: settingsFile,
    holdings: () => accountList.value.flatMap(({ label, provider, plan }) => [label, provider, plan]),
  },
  {
    id: 'calendar',
    title: 'Calendar',
    icon: 'calendar-blank',
    keywords: [
      'Google',
      'Outlook',
      'Microsoft 365',
      'CalDAV',
      'iCloud',
      'Nextcloud',
      'ICS',
      'link',
      'working hours',
      'sync',
    ],
    requires: ['calendar.sources'],
    view: new Lazy(async () => (await import('./calendar/calendar-page.tsx')).CalendarPage),
    file: settingsFile,
    holdings: () => calendarSourceList.items.value.map(({ label }) => label),
    lists: [calendarSourceList],
  },
  {
    id: 'scheduled',
    title: 'Scheduled',
    icon: 'clock',
    keywords: ['scheduled messages', 'reminders', 'send later', 'repeat', 'cron'],
    requires: ['schedules.list'],
    view: new Lazy(async () => (await import('./scheduled/scheduled-page.tsx')).ScheduledPage),
  },
  {
    id: 'secrets',
    title: 'Secrets',
    icon: 'key',
    keywords: ['passwords', 'logins', 'cards', 'keys', 'tokens', '2FA', 'import', 'export', '.env'],
    requires: ['secrets.list'],
    view: new Lazy(async () => (await import('./secrets/secrets-page.tsx')).SecretsPage),
    file: { path: 'secrets', label: 'Open the catalog' },
    holdings: () => [...secretList.items.value, ...secretGroupList.items.value].map(({ label }) => label),
    lists: [secretList, secretGroupList],
  },
  {
    id: 'security',
    title: 'Security',
    icon: 'shield-check',
    keywords: [
      'mode',
      'Trust AI',
      'Secure',
      'permissions',
      'agreements',
      'folders',
      'sites',
      'share in the public library',
      'history',
      'changes',
      'waiting requests',
      ...Object.values(permissionLabels),
    ],
    requires: ['security.topics'],
    view: new Lazy(async () => (await import('./security/security-page.tsx')).SecurityPage),
    file: settingsFile,
  },
  {
    id: 'ai',
    title: 'AI',
    icon: 'file-text',
    keywords: ['prompt', 'instructions', 'how agents work', 'team language', 'parts at once', 'text updates'],
    requires: ['texts.company'],
    view: new Lazy(async () => (await import('./texts/texts-page.tsx')).TextsPage),
    file: { path: 'prompts', label: 'Open prompts' },
  },
  {
    id: 'apps',
    title: 'Apps',
    icon: 'squares-four',
    keywords: ['MCP servers', 'connectors', 'integrations', 'email', 'mailbox', 'GitHub', 'Notion', 'tools', 'token'],
    requires: ['apps.list'],
    view: new Lazy(async () => (await import('./apps/apps-page.tsx')).AppsPage),
    file: { path: 'connectors', label: 'Open connectors' },
    holdings: () => appList.items.value.flatMap(({ name, address }) => [name, address]),
    lists: [appList],
  },
  {
    id: 'skills',
    title: 'Skills',
    icon: 'lightbulb',
    keywords: ['memory', 'memories', 'knowledge', 'modes'],
    requires: ['skills.list'],
    view: new Lazy(async () => (await import('./skills/skills-page.tsx')).SkillsPage),
    holdings: () =>
      skillList.items.value.flatMap(({ name, description }) => [name, name.replaceAll('-', ' '), description]),
    lists: [skillList],
  },
  {
    id: 'devices',
    title: 'Devices',
    icon: 'monitor',
    keywords: ['PC', 'phone', 'browser', 'join', 'pair', 'Company ID', 'My ID', 'code', 'QR', 'rename', 'remove'],
    requires: ['devices.list'],
    view: new Lazy(async () => (await import('./devices/devices-page.tsx')).DevicesPage),
    file: settingsFile,
  },
  {
    id: 'feedback',
    title: 'Feedback',
    icon: 'megaphone',
    keywords: ['report a bug', 'idea', 'tour', 'how it works', 'inbox'],
    requires: ['session.info'],
    offered: feedbackAvailable,
    view: new Lazy(async () => (await import('./reports/feedback-page.tsx')).FeedbackPage),
  },
  {
    id: 'about',
    title: 'About',
    icon: 'info',
    keywords: [
      'version',
      'download updates automatically',
      'data folder',
      'settings.json',
      'backup',
      'back up',
      'restore',
      'export chats',
    ],
    requires: ['system.root'],
    view: new Lazy(async () => (await import('./about/about-page.tsx')).AboutPage),
  },
];

export function allowedPages(): SettingsPage[] {
  return settingsPages.filter(({ requires, offered }) => requires.every(canCall) && (offered?.() ?? true));
}

export function pageForSection(section: string | undefined): SettingsPage | undefined {
  const allowed = allowedPages();
  return allowed.find(({ id }) => id === section) ?? allowed[0];
}
