import { preferenceChanges, type SettingsMirror } from '../start/settings-mirror.ts';
import type { WindowTheme } from '../window/state/window-state.ts';

interface Followers {
  refreshTitle(): void;
  applyTheme(theme: WindowTheme): void;
}

export function followSettings(mirror: SettingsMirror, { refreshTitle, applyTheme }: Followers): void {
  mirror.onChange((settings, before) => {
    const { name, company } = settings.profile;
    if (name !== before?.profile.name || company !== before.profile.company) refreshTitle();
    if (preferenceChanges(settings, before).includes('theme')) applyTheme(settings.preferences.theme);
  });
}
