import { asObject, type JsonObject, ownValue } from '../../../../common/json.ts';
import type { Settings, SettingsSection } from '../../../../common/settings/settings.ts';
import { sectionDefinition, settingsRegistry } from '../../../storage/settings/registry/registry.ts';
import { gathered, spread } from './growing-lists.ts';

type SettingName = {
  [Section in SettingsSection]: `${Section}.${keyof NonNullable<Settings[Section]> & string}`;
}[SettingsSection];

/** What belongs to one PC: how it is reached, how it looks, and how far agents may go on it. */
const ownSections = new Set<string>(['devices', 'pwa', 'security', 'usage'] satisfies SettingsSection[]);
const ownKeys = new Set<string>([
  'preferences.sidebarOpen',
  'preferences.sidebarWidth',
  'preferences.workspaceOpen',
  'preferences.workspaceWidth',
  'preferences.memoryAwareTurns',
  'calls.audioPort',
  'calls.audioPortNumber',
] satisfies SettingName[]);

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

/** These keys of a section travel together. Each of the others travels by itself. */
const groups: Partial<Record<SettingsSection, string[]>> = {
  profile: ['name', 'company', 'avatarFileId', 'language', 'timezone'],
  preferences: ['theme', 'enterSends', 'openAtLogin', 'autoDownloadUpdates'],
  notifications: ['enabled', 'sound', 'quietHours', 'pushFor'],
  voice: ['ttsVoice', 'vocabulary', 'realtime', 'talker', 'localStt', 'localTts'],
  routing: [
    'work',
    'decision',
    'voice',
    'stt',
    'tts',
    'speech',
    'image',
    'video',
    'music',
    'sound',
    'embeddings',
    'costMode',
    'allowPaidFallback',
  ],
  day: ['workStart', 'workEnd', 'bufferMin', 'planAt', 'aiHelps'],
  calendar: ['googleClientId', 'googleSecretId'],
  lifecycle: ['retention'],
  feedback: ['includeDiagnostics'],
  library: ['publish'],
  onboarding: ['completed', 'step'],
};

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
  if (ownSections.has(section)) return [];
  if (free) return [{ key: section, section, holds: () => true }];
  const defined = keys.map(({ key }) => key);
  const group = groups[section]?.filter((name) => defined.includes(name)) ?? [];
  const alone = defined.filter((name) => !group.includes(name) && !ownKeys.has(`${section}.${name}`));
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

/** A unit of a newer version of the app: kept until this one knows it. */
export function isOfNewerApp(key: string): boolean {
  const [section = '', name] = key.split('.');
  if (!/^[a-z][a-zA-Z\d]{0,40}(\.[a-zA-Z]\w{0,60})?$/.test(key) || settingsUnits.has(key)) return false;
  if (ownSections.has(section) || ownKeys.has(key)) return false;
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
