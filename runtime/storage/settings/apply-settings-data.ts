import { errorText } from '../../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { settingPatterns } from '../../../common/settings/patterns.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { mergeSettings, pruneOptionalSections } from './merge-settings.ts';
import { isSettingsSection, sectionDefinition, unknownSettingKeys } from './registry/registry.ts';
import { validateSection } from './validate-settings.ts';

export interface SettingsProblem {
  section: string;
  detail: string;
}

/** The person's edits that were not applied, as they stood in the file, by section name. */
export type HeldSections = ReadonlyMap<string, unknown>;

interface AppliedSettings {
  settings: Settings;
  problems: SettingsProblem[];
  held: Map<string, unknown>;
  /** Names that this version of the app does not know. */
  dropped: string[];
}

/**
 * The settings that a whole file yields. A bad section keeps its values from `base`, the last good settings;
 * a section the file lacks is back at its defaults. No check spans two sections, so the result is valid as a whole.
 */
export function applySettingsData(data: JsonObject, base: Settings, defaults: Settings): AppliedSettings {
  const applied: AppliedSettings = { settings: structuredClone(defaults), problems: [], held: new Map(), dropped: [] };
  for (const [name, raw] of Object.entries(data)) {
    if (name === 'org') applied.dropped.push(name);
    if (name === 'org' || name === '$schema' || raw === null) continue;
    const read = readSection(name, raw, defaults, applied.dropped);
    if ('problem' in read) {
      applied.problems.push({ section: name, detail: read.problem });
      applied.held.set(name, raw);
    }
    if (!isSettingsSection(name)) continue;
    const section = 'problem' in read ? structuredClone(base[name]) : read.section;
    if (section !== undefined) Object.assign(applied.settings, { [name]: section });
  }
  pruneOptionalSections(applied.settings, defaults.profile);
  return applied;
}

function readSection(
  name: string,
  raw: unknown,
  defaults: Settings,
  dropped: string[],
): { section: unknown } | { problem: string } {
  const definition = sectionDefinition(name);
  if (!definition) return { problem: `${name} is not a settings section` };
  if (!isPlainObject(raw)) return { problem: `${name} must be an object` };

  const outdated = new Set(outdatedKeys(name, raw));
  for (const key of outdated) dropped.push(`${name}.${key}`);
  const known = Object.fromEntries(Object.entries(raw).filter(([key]) => !outdated.has(key)));
  const section = mergeSettings(defaults[definition.key], known, defaults[definition.key]);
  try {
    validateSection(definition, section);
    return { section };
  } catch (error) {
    return { problem: errorText(error).replace(/^Invalid setting |\.$/g, '') || `${name} is invalid` };
  }
}

function outdatedKeys(name: string, section: JsonObject): string[] {
  const unknown = unknownSettingKeys(name, section).filter((key) => section[key] !== null);
  // Earlier versions kept the name of a system voice there; each device now has its own.
  const namesVoice =
    name === 'voice' && typeof section.ttsVoice === 'string' && !settingPatterns.speaker.test(section.ttsVoice);
  return namesVoice ? [...unknown, 'ttsVoice'] : unknown;
}
