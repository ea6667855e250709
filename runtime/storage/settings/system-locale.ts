import { resolveZone } from '../../../common/time/zone.ts';

/** This PC's locale and time zone. The desktop process knows the language better than Node, and passes it on. */
export function systemLocale(env = process.env): { locale: string; timezone: string } {
  const locale = env.TAMSEL_SYSTEM_LANGUAGE?.trim() || Intl.DateTimeFormat().resolvedOptions().locale || 'en';
  return { locale, timezone: resolveZone() };
}
