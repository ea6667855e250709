import { useEffect } from 'preact/hooks';
import { type ModelUse, modelUses, modelUseTexts } from '../../../../common/models/model-uses.ts';
import { accountProviders, providerName } from '../../../../common/models/providers.ts';
import { permissionLabels } from '../../../../common/security/security-settings.ts';
import type { Settings } from '../../../../common/settings/settings.ts';
import { holdsWords } from '../../../../common/text/holds-words.ts';
import type { HeldList } from '../../controls/hooks/use-list.ts';
import { together } from '../../controls/listen.ts';
import { appList, calendarSourceList, secretGroupList, secretList, skillList } from '../../data/lists.ts';
import { accountList } from '../../data/models.ts';
import { pcText } from '../../foundation/pc-text.ts';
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
  const rows = Object.values(settingRows).flatMap((section) => Object.values<Row>(section));
  return rows.flatMap((row) => (row[0] === page ? row[1] : []));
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

/** The page that has the setting's row, and the words by which people look for it. */
type Row = 'no row' | readonly [SettingsPageId, string];

const settingRows: {
  readonly [Section in keyof WithRows]-?: { readonly [Key in keyof NonNullable<WithRows[Section]>]-?: Row };
} = {
  profile: {
    name: ['general', 'your name'],
    company: ['general', 'company'],
    avatarFileId: ['general', 'photo'],
    language: 'no row',
    timezone: ['general', 'time zone'],
    notes: 'no row',
  },
  preferences: {
    theme: ['general', 'theme, dark'],
    sidebarOpen: 'no row',
    sidebarWidth: 'no row',
    workspaceOpen: 'no row',
    workspaceWidth: 'no row',
    enterSends: ['general', 'enter sends'],
    openAtLogin: ['general', 'start at login'],
    autoDownloadUpdates: ['about', 'download updates automatically'],
    keepPcAwake: ['general', pcText('keep this PC awake')],
    memoryAwareTurns: ['general', 'wait when memory is low'],
    navOrder: 'no row',
    declinedLogins: 'no row',
  },
  notifications: {
    enabled: ['general', 'notifications'],
    sound: ['general', 'sound'],
    computerUse: ['general', pcText('while an agent uses this PC')],
    pushFor: ['general', 'replies and finished work'],
    quietHours: ['general', 'quiet hours'],
  },
  day: {
    workStart: ['calendar', 'working hours'],
    workEnd: ['calendar', 'working hours'],
    bufferMin: 'no row',
    planAt: 'no row',
    aiHelps: 'no row',
  },
  ai: { language: ['ai', 'team language'], partsAtOnce: ['ai', 'parts at once'] },
  routing: {
    costMode: ['models', 'model choice, cost'],
    allowPaidFallback: ['models', 'paid use'],
  },
  voice: {
    ttsVoice: ['models', 'reading voice'],
    realtime: 'no row',
    talker: 'no row',
    engine: ['calls', 'voice for calls'],
    localStt: ['models', 'speech models'],
    localTts: ['models', 'speech models'],
    localTtsSteps: 'no row',
    vocabulary: ['models', 'learned words'],
  },
  calls: {
    devices: ['calls', 'ringing'],
    ringNight: ['calls', 'ring at night'],
    stopWords: ['calls', 'stop words'],
    resumeWords: ['calls', 'continue words'],
    audioPort: ['calls', 'Audio Port'],
    audioPortNumber: 'no row',
    floor: 'no row',
  },
  pwa: { enabled: 'no row', bind: 'no row' },
  devices: {
    peer: 'no row',
    peerPort: 'no row',
    findable: ['devices', 'accept join requests'],
    rtc: 'no row',
    wakeHelper: ['devices', 'wake while closed'],
    relay: ['devices', 'meeting server'],
    stun: 'no row',
  },
  pointer: { pace: ['general', 'pointer speed'] },
  calendar: {
    googleClientId: ['calendar', 'your own Google app'],
    googleSecretId: ['calendar', 'client secret'],
    microsoftClientId: ['calendar', 'your own Microsoft app'],
    googleBlocks: 'no row',
  },
  apps: { resultProjection: 'no row' },
  library: { publish: ['security', 'share in the public library'] },
  lifecycle: { retention: 'no row' },
  feedback: { includeDiagnostics: 'no row' },
  usage: { count: 'no row' },
  onboarding: { completed: 'no row', step: 'no row' },
};

/** Each account, each use of models and each permission has a row of its own, by whose name it is found. */
type WithRows = Omit<Settings, 'providers' | 'routing' | 'security'> & { routing: Omit<Settings['routing'], ModelUse> };
