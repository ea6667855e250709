import { throwBadRequest } from '../../../common/errors.ts';
import { isSkillKey } from '../../../common/records/skill.ts';

export const maxSkillModes = 30;

export function normalizeModeKeys(given: readonly string[]): string[] {
  const keys = [...new Set(given.map((key) => key.trim().toLowerCase()).filter(Boolean))];
  if (keys.length > maxSkillModes) throwBadRequest(`A skill lists at most ${maxSkillModes} modes.`);
  const wrong = keys.find((key) => !isSkillKey(key));
  return wrong ? throwBadRequest(`'${wrong}' is not a mode key (lowercase letters, digits and hyphens).`) : keys;
}
