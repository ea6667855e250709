import { expect, onTestFinished, test, vi } from 'vitest';
import type { Settings } from '../../../common/settings/settings.ts';
import { settingsValue } from '../data/settings.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { saveSettings } from './save-settings.ts';

test('of a list goes out what it gains and loses, unless it was put in order', async () => {
  onTestFinished(() => {
    vi.restoreAllMocks();
    settingsValue.value = null;
  });
  const call = vi.spyOn(rpc, 'call').mockImplementation(async () => settingsValue.value);
  settingsValue.value = { security: { webDomains: ['a.example', 'b.example'] } } as Settings;
  const sent = async (security: Settings['security']) => {
    await saveSettings({ security });
    return call.mock.lastCall?.[1];
  };
  expect(await sent({ web: 'chosen', webDomains: ['b.example', 'c.example'] })).toEqual({
    security: { web: 'chosen', webDomains: { add: ['c.example'], drop: ['a.example'] } },
  });
  expect(await sent({ webDomains: ['c.example', 'b.example'] })).toEqual({
    security: { webDomains: ['c.example', 'b.example'] },
  });
});
