import { isDeepStrictEqual } from 'node:util';
import type { Settings } from '../../../common/settings/settings.ts';
import type { KvStore } from '../kv-store.ts';

type WithSecurity = Pick<Settings, 'security'>;

const ns = 'settings.security';
const key = 'applied';

/** The security section last in force. It is kept in the database, where an edit of settings.json cannot reach it. */
export function appliedSecurity(kv: KvStore): WithSecurity | undefined {
  const record = kv.get<{ security: Settings['security'] | null }>(ns, key);
  return record ? { security: record.security ?? undefined } : undefined;
}

export function rememberSecurity(kv: KvStore, settings: WithSecurity, at: number): void {
  const applied = appliedSecurity(kv);
  if (!applied || !sameSecurity(applied, settings)) kv.set(ns, key, { security: settings.security ?? null }, at);
}

/** For an older data file in the place of a damaged one: what stands in settings.json is newer. */
export function forgetAppliedSecurity(kv: KvStore): void {
  kv.delete(ns, key);
}

export function sameSecurity(a: WithSecurity, b: WithSecurity): boolean {
  return isDeepStrictEqual(a.security ?? {}, b.security ?? {});
}

export function withSecurityOf(reference: WithSecurity, { security: _, ...settings }: Settings): Settings {
  return reference.security ? { ...settings, security: reference.security } : settings;
}
