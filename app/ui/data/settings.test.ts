import { expect, onTestFinished, test, vi } from 'vitest';
import type { Preferences, Settings } from '../../../common/settings/settings.ts';
import { defaultPreferences } from '../../../common/settings/settings.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { preferences, settingsValue, takeSettings, updatePreferences } from './settings.ts';

const settingsWith = (changes: Partial<Preferences>) =>
  ({ preferences: { ...defaultPreferences, ...changes } }) as Settings;

test('a failed update takes back only its own change, and what was passed over meanwhile is read again', async () => {
  onTestFinished(() => {
    vi.restoreAllMocks();
    settingsValue.value = null;
  });
  const calls: { resolve(settings: Settings): void; reject(error: Error): void }[] = [];
  vi.spyOn(rpc, 'call').mockImplementation(() => new Promise((resolve, reject) => calls.push({ resolve, reject })));
  takeSettings(settingsWith({}));

  const failing = updatePreferences({ sidebarOpen: false });
  const saved = updatePreferences({ sidebarWidth: 300 });
  takeSettings(settingsWith({ enterSends: false }));
  expect(preferences.value).toMatchObject({ sidebarOpen: false, sidebarWidth: 300, enterSends: true });

  calls[0]!.reject(new Error('no'));
  await expect(failing).rejects.toThrow('no');
  expect(preferences.value).toMatchObject({ sidebarOpen: true, sidebarWidth: 300 });

  calls[1]!.resolve(settingsWith({ sidebarWidth: 300 }));
  await saved;
  calls[2]!.resolve(settingsWith({ sidebarWidth: 300, enterSends: false }));
  await expect.poll(() => preferences.value).toMatchObject({ sidebarWidth: 300, enterSends: false });
});
