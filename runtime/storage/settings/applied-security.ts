import { isDeepStrictEqual } from 'node:util';
import type { Settings } from '../../../common/settings/settings.ts';
import type { KvStore } from '../kv-store.ts';

type WithSecurity = Pick<Settings, 'security'>;

const ns = 'settings.security';
const key = 'applied';

interface Applied {
  security: Settings['security'] | null;
  /** Until settings.json has followed. A start that finds it there goes on with it. */
  before?: Settings['security'] | null;
}

/** The security section last in force. It is kept in the database, where an edit of settings.json cannot reach it. */
export function appliedSecurity(kv: KvStore): WithSecurity | undefined {
  const record = kv.get<Applied>(ns, key);
  return record ? { security: record.security ?? undefined } : undefined;
}

/** The section that settings.json may still hold, where the app's own change of it was cut off. */
export function securityBeforeCut(kv: KvStore): WithSecurity | undefined {
  const before = kv.get<Applied>(ns, key)?.before;
  return before === undefined ? undefined : { security: before ?? undefined };
}

export function rememberSecurity(kv: KvStore, settings: WithSecurity, at: number): void {
  const applied = appliedSecurity(kv);
  if (applied && sameSecurity(applied, settings) && !securityBeforeCut(kv)) return;
  kv.set(ns, key, { security: settings.security ?? null } satisfies Applied, at);
}

/** Before settings.json changes: without this record, the next start would take the change for an outside edit. */
export function announceSecurity(kv: KvStore, settings: WithSecurity, before: WithSecurity, at: number): void {
  if (sameSecurity(settings, before)) return;
  const record: Applied = { security: settings.security ?? null, before: before.security ?? null };
  kv.set(ns, key, record, at);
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
