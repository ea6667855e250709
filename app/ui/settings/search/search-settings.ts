import { useEffect } from 'preact/hooks';
import { modelUses, modelUseTexts } from '../../../../common/models/model-uses.ts';
import { accountProviders, providerName } from '../../../../common/models/providers.ts';
import { permissionLabels } from '../../../../common/security/security-settings.ts';
import { holdsWords } from '../../../../common/text/holds-words.ts';
import type { HeldList } from '../../controls/hooks/use-list.ts';
import { together } from '../../controls/listen.ts';
import { appList, calendarSourceList, secretGroupList, secretList, skillList } from '../../data/lists.ts';
import { accountList } from '../../data/models.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { hasRowHere, settingRows } from '../setting-rows.ts';
import { allowedPages, type SettingsPage, type SettingsPageId } from '../settings-pages.ts';

/** The pages that hold every word of the query, in their title, their keywords or what they list. */
export function searchSettings(query: string, pages = allowedPages()): SettingsPage[] {
  return pages.filter(({ id, title }) => {
    const { keywords = [], holdings } = searchedWords[id];
    return holdsWords(query, title, ...settingWords(id), ...keywords, ...(holdings?.() ?? []));
  });
}

/** Keeps what the pages list loaded while there is a query. */
export function useSearchData(query: string): void {
  const searching = query.trim() !== '';
  useEffect(() => (searching ? holdSearchData() : undefined), [searching]);
}

function holdSearchData(): () => void {
  return together(...allowedPages().flatMap(({ id }) => searchedWords[id].lists?.map((list) => list.hold()) ?? []));
}

function settingWords(page: SettingsPageId): string[] {
  const shown = settingRows.filter((row) => row.page === page && hasRowHere(row.setting));
  return shown.flatMap(({ label, words }) => [label(), ...words]);
}

interface SearchedWords {
  /** What the page has beside settings. */
  keywords?: string[];
  /** The names of what the page lists, by which the search finds it too. */
  holdings?(): (string | undefined)[];
  /** The lists that `holdings` reads; they are loaded only while a search runs. */
  lists?: Pick<HeldList<unknown>, 'hold'>[];
}

const searchedWords: Readonly<Record<SettingsPageId, SearchedWords>> = {
  general: {
    keywords: [
      'profile',
      'appearance',
      'labels size',
      'text size',
      'font size',
      'zoom',
      'larger',
      'accessibility',
      'behavior',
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
      'dictation',
      'reading voice',
      ...modelUses.map((use) => modelUseTexts[use].label),
      ...accountProviders.map(providerName),
    ],
    holdings: () => accountList.value.flatMap(({ label, provider, plan }) => [label, provider, plan]),
  },
  calls: {
    keywords: ['ChatGPT plan', 'free voice', 'virtual cable'],
  },
  calendar: {
    keywords: ['Google', 'Outlook', 'Microsoft 365', 'CalDAV', 'iCloud', 'Nextcloud', 'ICS', 'link', 'sync'],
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
      'notifications',
      'install app',
    ],
  },
  feedback: {
    keywords: ['report a bug', 'idea', 'tour', 'how it works', 'inbox'],
  },
  about: {
    keywords: ['version', 'data folder', 'settings.json', 'backup', 'back up', 'restore', 'export chats'],
  },
};
