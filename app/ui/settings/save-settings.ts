import type { SettingsPatch } from '../../../common/settings/settings.ts';
import { runOrNotify } from '../controls/notices/toasts.ts';
import { updateSettings } from '../data/settings.ts';

/** Shows the change at once. A refusal takes it back, and says why. */
export function saveSettings(patch: SettingsPatch): Promise<void> {
  return runOrNotify(() => updateSettings(patch), 'Could not save');
}
