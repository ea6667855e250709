import { cutText } from '../../../common/text/cut-text.ts';
import type { SecretVault } from '../../security/secrets/secret-vault.ts';
import { maskText } from '../../tools/pipeline/masking.ts';

export const maxOutputChars = 24_000;

/**
 * A text as the journal may keep it: masked first, so that the cut cannot leave half a secret. Only secrets go, for the
 * agent reads its own calls there again: a path or an address that was changed would be the one it uses next.
 */
export function scrubbedPreview(secrets: SecretVault, text: string, max: number): string {
  return cutText(maskText({ secrets }, text), max);
}
