import { keyVariables } from '../../../../common/models/providers.ts';
import type { Services } from '../../../services.ts';

const shortestKey = 8;

/** A server may quote a key in its refusal. The vault knows neither the environment's keys nor one under test. */
export function maskKeys(services: Pick<Services, 'secrets' | 'outside'>, text: string, keyUnderTest?: string): string {
  if (!text) return text;
  const keys = [keyUnderTest, ...keyVariables.map((name) => services.outside.env[name]?.trim())];
  const masked = keys.reduce<string>(
    (rest, key) => (key && key.length >= shortestKey ? rest.replaceAll(key, '[key]') : rest),
    text,
  );
  return services.secrets.redact(masked);
}
