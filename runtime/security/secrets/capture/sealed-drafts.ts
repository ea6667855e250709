// A key in an unsent line must not lie on the disk in the clear, and is not yet given to anybody. So the draft is
// stored masked, and what the person typed lies sealed beside it, outside the vault.

import { maskSecretPatterns } from '../../../../common/redaction/mask-secret-patterns.ts';
import type { Services } from '../../../services.ts';

const namespace = 'sealed-drafts';

interface SealedDraft {
  masked: string;
  /** In base64. */
  sealed: string;
}

/** Hands `save` the masked text. */
export function sealDraft(
  services: Pick<Services, 'clock' | 'host' | 'kv' | 'secrets'>,
  chatId: string,
  text: string,
  save: (text: string) => void,
) {
  const { secrets, host, kv, clock } = services;
  const masked = maskSecretPatterns(secrets.redact(text));
  function savePlain(): void {
    kv.delete(namespace, chatId);
    save(text);
  }
  if (masked === text && secrets.captures.isIdle) return savePlain();
  // Also a draft without keys waits its turn, or the one before it would be saved after it.
  return secrets.captures.run(async () => {
    if (masked === text) return savePlain();
    const sealed = Buffer.from(await host.encrypt(text)).toString('base64');
    kv.set(namespace, chatId, { masked, sealed } satisfies SealedDraft, clock.now());
    save(masked);
  });
}

/** The stored draft as it was typed; masked when the seal cannot be opened. */
export async function unsealDraft(
  { host, kv }: Pick<Services, 'host' | 'kv'>,
  chatId: string,
  stored: string,
): Promise<string> {
  const draft = kv.get<SealedDraft>(namespace, chatId);
  return draft?.masked === stored ? host.decrypt(Buffer.from(draft.sealed, 'base64')).catch(() => stored) : stored;
}
