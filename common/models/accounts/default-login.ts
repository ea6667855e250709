import type { Account } from '../../records/account.ts';

/** The login that the CLI itself uses on this PC. Codex's is copied into a home of its own. */
export function onDefaultLogin({ auth, home, provider, detected }: Account): boolean {
  return auth === 'cli' && (!home || (provider === 'codex' && detected));
}
