import type { SettingsPatch } from '../../../../common/settings/settings.ts';
import { saveSettings } from '../save-settings.ts';

export function saveCallSettings(calls: SettingsPatch['calls']): Promise<void> {
  return saveSettings({ calls });
}
