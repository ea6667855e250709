import { accountProviders, providerName } from '../../../../common/models/providers.ts';
import { permissionLabels } from '../../../../common/security/security-settings.ts';
import type { HeldList } from '../../controls/hooks/use-list.ts';
import { appList, calendarSourceList, secretGroupList, secretList, skillList } from '../../data/lists.ts';
import { accountList } from '../../data/models.ts';
import { pcText } from '../../foundation/pc-text.ts';

interface SearchedWords {
  keywords: string[];
  /** The names of what the page lists, by which the search finds it too. */
  holdings?(): (string | undefined)[];
  /** The lists that `holdings` reads; they are loaded only while a search runs. */
  lists?: Pick<HeldList<unknown>, 'hold'>[];
}

/** By a page's id. They stand apart from the pages, which the first screen loads. */
export const searchedWords: Record<string, SearchedWords> = {
  general: {
    keywords: [
      'profile',
      'your name',
      'company',
      'photo',
      'time zone',
      'appearance',
      'theme',
      'dark',
      'labels size',
      'text size',
      'font size',
      'zoom',
      'larger',
      'accessibility',
      'notifications',
      'sound',
      'replies and finished work',
      'quiet hours',
      pcText('while an agent uses this PC'),
      'behavior',
      'start at login',
      pcText('keep this PC awake'),
      'wait when memory is low',
      'pointer speed',
      'enter sends',
      'companies',
    ],
  },
  models: {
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
      'reading voice',
      'learned words',
      'speech models',
      'dictation',
      ...accountProviders.map(providerName),
    ],
    holdings: () => accountList.value.flatMap(({ label, provider, plan }) => [label, provider, plan]),
  },
  calls: {
    keywords: [
      'voice for calls',
      'ChatGPT plan',
      'free voice',
      'ringing',
      'ring at night',
      'stop words',
      'continue words',
      'Audio Port',
      'virtual cable',
    ],
  },
  calendar: {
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
    holdings: () => calendarSourceList.items.value.map(({ label }) => label),
    lists: [calendarSourceList],
  },
  scheduled: {
    keywords: ['scheduled messages', 'reminders', 'send later', 'repeat', 'cron'],
  },
  secrets: {
    keywords: ['passwords', 'logins', 'cards', 'keys', 'tokens', '2FA', 'import', 'export', '.env'],
    holdings: () => [...secretList.items.value, ...secretGroupList.items.value].map(({ label }) => label),
    lists: [secretList, secretGroupList],
  },
  security: {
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
      'always allowed',
      'take back',
      ...Object.values(permissionLabels).map(pcText),
    ],
  },
  ai: {
    keywords: ['prompt', 'instructions', 'how agents work', 'team language', 'parts at once', 'text updates'],
  },
  apps: {
    keywords: ['MCP servers', 'connectors', 'integrations', 'email', 'mailbox', 'GitHub', 'Notion', 'tools', 'token'],
    holdings: () => appList.items.value.flatMap(({ name, address }) => [name, address]),
    lists: [appList],
  },
  skills: {
    keywords: ['memory', 'memories', 'knowledge', 'modes'],
    holdings: () =>
      skillList.items.value.flatMap(({ name, description }) => [name, name.replaceAll('-', ' '), description]),
    lists: [skillList],
  },
  devices: {
    keywords: [
      'PC',
      'phone',
      'browser',
      'join',
      'pair',
      'Company ID',
      'My ID',
      'code',
      'QR',
      'rename',
      'remove',
      'update',
      'wake',
      'meeting server',
      'notifications',
      'install app',
    ],
  },
  feedback: {
    keywords: ['report a bug', 'idea', 'tour', 'how it works', 'inbox'],
  },
  about: {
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
  },
};
