import type { Theme } from '../../common/settings/choices.ts';
import { preferenceChanges, type SettingsMirror } from '../start/settings-mirror.ts';

interface Followers {
  refreshTitle(): void;
  applyTheme(theme: Theme): void;
}

export function followSettings(mirror: SettingsMirror, { refreshTitle, applyTheme }: Followers): void {
  mirror.onChange((settings, before) => {
    const { name, company } = settings.profile;
    if (name !== before?.profile.name || company !== before.profile.company) refreshTitle();
    if (preferenceChanges(settings, before).includes('theme')) applyTheme(settings.preferences.theme);
  });
}
