import { redactText } from '../../../common/redaction/redact-text.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import type { SecretVault } from '../../security/secrets/secret-vault.ts';

export const maxOutputChars = 24_000;

/** A text as the journal may keep it: masked first, so that the cut cannot leave half a secret. */
export function scrubbedPreview(secrets: SecretVault, text: string, max: number): string {
  return cutText(redactText(secrets.redact(text)), max);
}
