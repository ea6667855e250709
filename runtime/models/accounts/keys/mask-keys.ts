import { keyVariables } from '../../../../common/models/providers.ts';
import type { Services } from '../../../services.ts';
import { redactKey } from '../../http/redact-key.ts';

/** A server may quote a key in its refusal. The vault knows neither the environment's keys nor one under test. */
export function maskKeys(services: Pick<Services, 'secrets' | 'outside'>, text: string, keyUnderTest?: string): string {
  const keys = [keyUnderTest, ...keyVariables.map((name) => services.outside.env[name]?.trim())];
  return services.secrets.redact(keys.reduce<string>((rest, key) => redactKey(rest, key), text));
}
