import type { ModelUse } from '../../../common/models/model-uses.ts';
import { type NewerKind, optionalWords } from '../../../common/notice-kinds.ts';
import type { FieldsOf, Settings } from '../../../common/settings/settings.ts';
import { pcText } from '../foundation/pc-text.ts';
import { isPcWindow } from '../foundation/platform.ts';
import type { SettingsPageId } from './settings-pages.ts';

/** The page on which people change the setting, what its row or group is called there, and more words that find it. */
type Row = readonly [page: SettingsPageId, label: string | (() => string), ...words: string[]];

/**
 * Each account, each use of models and each permission has a row of its own, by whose name it is found. The kinds of notices are
 * found by the words of `pushFor`.
 */
type WithRows = Omit<Settings, 'providers' | 'routing' | 'security' | 'notifications'> & {
  routing: Omit<Settings['routing'], ModelUse>;
  notifications: Omit<Settings['notifications'], NewerKind>;
};

const rows = {
  profile: {
    name: ['general', 'Your name'],
    company: ['general', 'Company'],
    avatarFileId: ['general', 'Photo'],
    language: 'no row',
    timezone: ['general', 'Time zone'],
    notes: 'no row',
  },
  preferences: {
    theme: ['general', 'Theme', 'dark'],
    sidebarOpen: 'no row',
    sidebarWidth: 'no row',
    workspaceOpen: 'no row',
    workspaceWidth: 'no row',
    enterSends: ['general', 'Enter sends'],
    openAtLogin: ['general', 'Start at login', 'with Windows'],
    autoDownloadUpdates: ['about', 'Download updates automatically'],
    keepPcAwake: ['general', () => pcText('Keep this PC awake')],
    memoryAwareTurns: ['general', 'Wait when memory is low'],
    navOrder: 'no row',
    declinedLogins: 'no row',
  },
  notifications: {
    enabled: ['general', 'Notifications'],
    sound: ['general', 'Sound'],
    computerUse: ['general', () => pcText('While an agent uses this PC')],
    pushFor: ['general', 'Notifications', optionalWords],
    quietHours: { from: ['general', 'Quiet hours'], to: ['general', 'Quiet hours'] },
  },
  day: {
    workStart: ['calendar', 'Working hours'],
    workEnd: ['calendar', 'Working hours'],
    bufferMin: 'no row',
    planAt: 'no row',
    aiHelps: 'no row',
  },
  ai: { language: ['ai', 'Team language'], partsAtOnce: ['ai', 'Parts per agent at once'] },
  routing: {
    costMode: ['models', 'Model choice', 'cost'],
    allowPaidFallback: ['models', 'Paid use'],
  },
  voice: {
    ttsVoice: 'no row',
    realtime: 'no row',
    talker: 'no row',
    engine: ['calls', 'Voice for calls'],
    localStt: ['models', () => pcText('Speech models on this PC')],
    localTts: ['models', () => pcText('Speech models on this PC')],
    localTtsSteps: 'no row',
    vocabulary: ['models', 'Learned words'],
  },
  calls: {
    devices: ['calls', 'Ringing'],
    ringNight: ['calls', 'At night', 'ring'],
    stopWords: ['calls', 'Stop words'],
    resumeWords: ['calls', 'Continue words'],
    audioPort: ['calls', 'Audio Port'],
    audioPortNumber: 'no row',
    floor: { mode: 'no row' },
  },
  pwa: { enabled: 'no row', bind: 'no row' },
  devices: {
    peer: 'no row',
    peerPort: 'no row',
    findable: ['devices', 'Accept join requests'],
    rtc: 'no row',
    wakeHelper: ['devices', 'Wake while closed'],
    relay: ['devices', 'Meeting server'],
    stun: 'no row',
  },
  pointer: { pace: ['general', 'Pointer speed'] },
  calendar: {
    googleClientId: ['calendar', 'Use your own Google app'],
    googleSecretId: ['calendar', 'Client secret'],
    microsoftClientId: ['calendar', 'Use your own Microsoft app'],
    googleBlocks: 'no row',
  },
  apps: { resultProjection: 'no row' },
  library: { publish: ['security', 'Share in the public library'] },
  lifecycle: { retention: { traceDays: 'no row', historyDays: 'no row' } },
  feedback: { includeDiagnostics: 'no row' },
  usage: { count: 'no row' },
  onboarding: { completed: 'no row', step: 'no row' },
} as const satisfies {
  readonly [Section in keyof WithRows]-?: RowsOf<NonNullable<WithRows[Section]>>;
};

type RowsOf<Fields> = { readonly [Key in keyof Fields]-?: RowOf<NonNullable<Fields[Key]>> };
type RowOf<Value> = [FieldsOf<Value>] extends [never] ? Row | 'no row' : RowsOf<Value>;

/** Such as "preferences.theme". */
type SettingWithRow = WithRowIn<typeof rows, ''>;
type WithRowIn<Rows, At extends string> = {
  [Key in keyof Rows & string]: Rows[Key] extends Row
    ? `${At}${Key}`
    : Rows[Key] extends string
      ? never
      : WithRowIn<Rows[Key], `${At}${Key}.`>;
}[keyof Rows & string];

export const settingRows = rowsIn(rows, '');

interface RowTree {
  readonly [key: string]: Row | 'no row' | RowTree;
}

function rowsIn(
  tree: RowTree,
  at: string,
): { setting: string; page: SettingsPageId; label(): string; words: string[] }[] {
  return Object.entries(tree).flatMap(([key, row]) => {
    if (row === 'no row') return [];
    if (!isRow(row)) return rowsIn(row, `${at}${key}.`);
    const [page, label, ...words] = row;
    return { setting: `${at}${key}`, page, label: () => (typeof label === 'string' ? label : label()), words };
  });
}

function isRow(row: Row | RowTree): row is Row {
  return Array.isArray(row);
}

const inWindowAlone: readonly string[] = ['preferences.theme', 'preferences.enterSends'] satisfies SettingWithRow[];

/** Some have a row in the app's own window alone. */
export function hasRowHere(setting: string): boolean {
  return isPcWindow || !inWindowAlone.includes(setting);
}

/**
 * What the page calls the row, or the group, in which these settings are changed. A page takes it from here, by which a test
 * knows that it has the row.
 */
export function settingLabel(setting: SettingWithRow, ..._changedThereToo: SettingWithRow[]): string {
  return settingRows.find((row) => row.setting === setting)?.label() ?? '';
}
