import { listChange } from '../../../common/changed-list.ts';
import { asObject, type JsonObject } from '../../../common/json.ts';
import type { SettingsPatch } from '../../../common/settings/settings.ts';
import { runOrNotify } from '../controls/notices/toasts.ts';
import { settingsValue, updateSettings } from '../data/settings.ts';

/** Shows the change at once. A refusal takes it back, and says why. */
export function saveSettings(patch: SettingsPatch, failureTitle = 'Could not save'): Promise<void> {
  return runOrNotify(() => updateSettings(patch, withListChanges(patch, settingsValue.value)), failureTitle);
}

/** Of a list, what it gains and loses beside the one that this page shows: another device may have changed it since. */
function withListChanges(patch: object, shown: unknown): JsonObject {
  const changes = Object.entries(patch).map(([key, value]) => {
    const present = asObject(shown)[key];
    if (Array.isArray(value)) return [key, listChange(Array.isArray(present) ? present : [], value) ?? value];
    return [key, value && typeof value === 'object' ? withListChanges(value, present) : value];
  });
  return Object.fromEntries(changes);
}
