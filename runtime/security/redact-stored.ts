import { attempt } from '../../common/attempt.ts';
import { ifBuilt } from '../not-built.ts';
import type { Services } from '../services.ts';
import type { SecretVault } from './secret-vault.ts';

/** Masks the values that the vault holds. */
export function redactStored(secrets: SecretVault, text: string): string {
  return ifBuilt(secrets)?.redact(text) ?? text;
}

/** For texts on their way to an agent: a vault that cannot be read must not stop the turn. */
export function redactQuietly(services: Pick<Services, 'secrets'>, text: string): string {
  return attempt(() => redactStored(services.secrets, text)) ?? text;
}
