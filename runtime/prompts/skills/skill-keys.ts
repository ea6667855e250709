import { throwBadRequest } from '../../../common/errors.ts';
import { isSkillKey } from '../../../common/records/skill.ts';
import { slugOf } from '../../../common/text/slug.ts';

export const maxSkillModes = 30;

/** Any text as a candidate for a key; empty when nothing of it can stay. */
export function skillSlug(text: string): string {
  return slugOf(text.replaceAll('ß', 'ss'), 64);
}

export function normalizeModeKeys(given: readonly string[]): string[] {
  const keys = [...new Set(given.map((key) => key.trim().toLowerCase()).filter(Boolean))];
  if (keys.length > maxSkillModes) throwBadRequest(`A skill lists at most ${maxSkillModes} modes.`);
  const wrong = keys.find((key) => !isSkillKey(key));
  return wrong ? throwBadRequest(`'${wrong}' is not a mode key (lowercase letters, digits and hyphens).`) : keys;
}
