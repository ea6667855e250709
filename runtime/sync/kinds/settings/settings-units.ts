import { asObject, type JsonObject, ownValue } from '../../../../common/json.ts';
import type { Settings, SettingsSection } from '../../../../common/settings/settings.ts';
import { sectionDefinition, settingsRegistry } from '../../../storage/settings/registry/registry.ts';
import { gathered, spread } from './growing-lists.ts';

/**
 * How a setting gets to the person's other PCs. "stays": not at all, since it is about this one: how it is reached, how it
 * looks, a place on its disk, how far agents may go on it. The other two differ only in what is sent: "together" with those
 * of its section that say so too, or "alone". Earlier versions read that, so each setting keeps its way, and a new one that
 * is shared goes "alone". One that keeps money or words in also stands in `loose`.
 */
type Way = 'stays' | 'together' | 'alone';
type WaysOf<Values> = string extends keyof Values ? 'together' : 'stays' | { readonly [Key in keyof Values]-?: Way };

const ways: { readonly [Section in SettingsSection]: WaysOf<NonNullable<Settings[Section]>> } = {
  profile: {
    name: 'together',
    company: 'together',
    avatarFileId: 'together',
    language: 'together',
    timezone: 'together',
    notes: 'alone',
  },
  preferences: {
    theme: 'together',
    sidebarOpen: 'stays',
    sidebarWidth: 'stays',
    workspaceOpen: 'stays',
    workspaceWidth: 'stays',
    enterSends: 'together',
    openAtLogin: 'together',
    autoDownloadUpdates: 'together',
    keepPcAwake: 'alone',
    memoryAwareTurns: 'stays',
    navOrder: 'alone',
    declinedLogins: 'alone',
  },
  notifications: {
    enabled: 'together',
    sound: 'together',
    computerUse: 'alone',
    pushFor: 'together',
    quietHours: 'together',
  },
  day: { workStart: 'together', workEnd: 'together', bufferMin: 'together', planAt: 'together', aiHelps: 'together' },
  ai: { language: 'alone', partsAtOnce: 'alone' },
  routing: {
    work: 'together',
    decision: 'together',
    voice: 'together',
    stt: 'together',
    tts: 'together',
    speech: 'together',
    image: 'together',
    video: 'together',
    music: 'together',
    sound: 'together',
    embeddings: 'together',
    costMode: 'together',
    allowPaidFallback: 'together',
  },
  providers: 'together',
  voice: {
    ttsVoice: 'together',
    realtime: 'together',
    talker: 'together',
    engine: 'alone',
    localStt: 'together',
    localTts: 'together',
    localTtsSteps: 'alone',
    vocabulary: 'together',
  },
  calls: {
    devices: 'alone',
    ringNight: 'alone',
    stopWords: 'alone',
    resumeWords: 'alone',
    audioPort: 'stays',
    audioPortNumber: 'stays',
    floor: 'alone',
  },
  security: 'stays',
  pwa: 'stays',
  devices: 'stays',
  pointer: { pace: 'alone' },
  calendar: {
    googleClientId: 'together',
    googleSecretId: 'together',
    microsoftClientId: 'alone',
    googleBlocks: 'alone',
  },
  apps: { resultProjection: 'alone' },
  library: { publish: 'together' },
  lifecycle: { retention: 'together' },
  feedback: { includeDiagnostics: 'together' },
  usage: 'stays',
  onboarding: { completed: 'together', step: 'together' },
};

type SettingName = {
  [Section in SettingsSection]: `${Section}.${keyof NonNullable<Settings[Section]> & string}`;
}[SettingsSection];

/** Shared settings that keep money and words in, with what each is once it no longer does. */
const loose: Readonly<Record<string, unknown>> = {
  'routing.allowPaidFallback': true,
  'voice.realtime': 'auto',
  'library.publish': true,
  'feedback.includeDiagnostics': true,
} satisfies Partial<Record<SettingName, unknown>>;

/** No agent of a PC in a milder mode may set that for one in Secure mode. */
export function isLoosening(section: SettingsSection, name: string, value: unknown): boolean {
  const setting = `${section}.${name}`;
  // The library is open unless it was closed.
  return setting in loose && (value === loose[setting] || (setting === 'library.publish' && value === null));
}

/** Settings that travel as one. */
export interface SettingsUnit {
  key: string;
  section: SettingsSection;
  /** The one key whose bare value travels; else an object does. */
  single?: string;
  /** Whether this version of the app has such a key in it. */
  holds(name: string): boolean;
}

export const settingsUnits: ReadonlyMap<string, SettingsUnit> = new Map(
  settingsRegistry.flatMap(unitsOf).map((unit) => [unit.key, unit]),
);

function unitsOf({ key: section, free, keys }: (typeof settingsRegistry)[number]): SettingsUnit[] {
  if (ways[section] === 'stays') return [];
  if (free) return [{ key: section, section, holds: () => true }];
  const going = (way: Way) => keys.flatMap(({ key }) => (wayOf(section, key) === way ? key : []));
  const [group, alone] = [going('together'), going('alone')];
  return [
    ...(group.length > 0 ? [{ key: section, section, holds: (name: string) => group.includes(name) }] : []),
    ...alone.map((single) => ({
      key: `${section}.${single}`,
      section,
      single,
      holds: (name: string) => name === single,
    })),
  ];
}

/** Of a newer version's setting, too. */
function wayOf(section: string, name: string): Way {
  const way = ownValue(ways, section);
  return ((typeof way === 'string' ? way : ownValue(asObject(way), name)) ?? 'alone') as Way;
}

/** A unit of a newer version of the app: kept until this one knows it. */
export function isOfNewerApp(key: string): boolean {
  const [section = '', name = ''] = key.split('.');
  if (!/^[a-z][a-zA-Z\d]{0,40}(\.[a-zA-Z]\w{0,60})?$/.test(key) || settingsUnits.has(key)) return false;
  if (wayOf(section, name) === 'stays') return false;
  return !sectionDefinition(section)?.keys.some((known) => known.key === name);
}

/** Each entry of a growing list by itself. */
export function valuesOf(settings: Settings, { section, holds }: SettingsUnit): JsonObject {
  return spread(Object.fromEntries(Object.entries(asObject(settings[section])).filter(([name]) => holds(name))));
}

/** What `settings.update` takes to change the section's values from the ones into the others. */
export function patchFor({ section }: SettingsUnit, before: JsonObject, after: JsonObject): JsonObject {
  return { [section]: replacing(gathered(before), gathered(after)) };
}

/** A patch merges objects key by key, so what the new value lacks has to go by name. */
function replacing(current: unknown, next: unknown): unknown {
  const [before, after] = [asObject(current), asObject(next)];
  if (before !== current || after !== next) return next;
  const names = [...new Set([...Object.keys(before), ...Object.keys(after)])];
  return Object.fromEntries(
    names.map((name) => [name, replacing(ownValue(before, name), ownValue(after, name) ?? null)]),
  );
}
