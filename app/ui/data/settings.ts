import { computed, signal } from '@preact/signals';
import type { Preferences, Settings, SettingsPatch } from '../../../common/settings/settings.ts';
import { defaultPreferences } from '../../../common/settings/settings.ts';
import { compactLayout } from '../foundation/layout.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';

export const settingsValue = signal<Settings | null>(null);
export const preferences = computed(() => settingsValue.value?.preferences ?? defaultPreferences);
/** On a phone, Enter makes a new line whatever the preference. */
export const enterSends = computed(() => preferences.value.enterSends && !compactLayout.value);
export const inFirstRun = computed(() => (settingsValue.value?.onboarding.step ?? 'done') !== 'done');

let updatesInFlight = 0;
/** An update failed or a value was passed over: what the page shows may not be what is saved. */
let inDoubt = false;

/** A value from the runtime never overwrites a newer one that is still on its way there. */
export function takeSettings(settings: Settings): void {
  if (updatesInFlight > 0) inDoubt = true;
  else settingsValue.value = settings;
}

/** Shows the change at once; a failure takes back this change alone. `sent` is the same change in other words. */
export async function updateSettings(patch: SettingsPatch, sent = patch): Promise<void> {
  const before = settingsValue.value;
  changeFields(patch, patch);
  updatesInFlight++;
  try {
    takeSettings(await rpc.call('settings.update', sent).finally(() => updatesInFlight--));
  } catch (error) {
    if (before) changeFields(patch, before);
    inDoubt = true;
    throw error;
  } finally {
    if (inDoubt && updatesInFlight === 0) {
      inDoubt = false;
      rpc.call('settings.get').then(takeSettings, () => {});
    }
  }
}

export function updatePreferences(patch: Partial<Preferences>): Promise<void> {
  return updateSettings({ preferences: patch });
}

/** Gives the fields that the patch names the values they have in `source`. */
function changeFields(patch: SettingsPatch, source: SettingsPatch): void {
  const current = settingsValue.value;
  if (!current) return;
  const sectionOf = (settings: SettingsPatch, name: string) => Reflect.get(settings, name) ?? {};
  const sections = Object.keys(patch).map((name) => {
    const fields = Object.keys(sectionOf(patch, name)).map((field) => [field, sectionOf(source, name)[field]]);
    return [name, { ...sectionOf(current, name), ...Object.fromEntries(fields) }];
  });
  settingsValue.value = { ...current, ...Object.fromEntries(sections) };
}

/** The first run is not over, and this person can carry it on. */
export function settingUp(): boolean {
  return inFirstRun.value && canCall('onboarding.start');
}
