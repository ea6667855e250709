import { throwBadRequest } from '../../../common/errors.ts';
import { isSkillKey } from '../../../common/records/skill.ts';

export const maxSkillModes = 30;

/** Any text as a candidate for a key; empty when nothing of it can stay. */
export function skillSlug(text: string): string {
  return text
    .replaceAll('ß', 'ss')
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 64)
    .replace(/-$/, '');
}

export function normalizeModeKeys(given: readonly string[]): string[] {
  const keys = [...new Set(given.map((key) => key.trim().toLowerCase()).filter(Boolean))];
  if (keys.length > maxSkillModes) throwBadRequest(`A skill lists at most ${maxSkillModes} modes.`);
  const wrong = keys.find((key) => !isSkillKey(key));
  return wrong ? throwBadRequest(`'${wrong}' is not a mode key (lowercase letters, digits and hyphens).`) : keys;
}
