import { isDeepStrictEqual } from 'node:util';
import { isPlainObject } from '../../../common/json.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import type { KvStore } from '../kv-store.ts';
import { applySettingsData } from './apply-settings-data.ts';

const ns = 'settings';
const key = 'lastGood';

/**
 * What a start falls back on for whatever of settings.json it cannot use. With the defaults in their place, one
 * typo would switch on what the person had switched off, and the app's next change would make that final.
 */
export function lastGoodSettings(kv: KvStore, defaults: Settings): Settings {
  const stored = kv.get(ns, key);
  // Checked like a file, since another version of the app may have stored it.
  return isPlainObject(stored) ? applySettingsData(stored, defaults, defaults).settings : defaults;
}

/** Without the security section, which has a record of its own. */
export function rememberLastGood(kv: KvStore, { security: _, ...settings }: Settings, at: number): void {
  if (!isDeepStrictEqual(kv.get(ns, key), settings)) kv.set(ns, key, settings, at);
}
