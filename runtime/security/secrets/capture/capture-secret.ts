import { OstrelError, throwNotFound } from '../../../../common/errors.ts';
import type { SecretInfo } from '../../../../common/records/secret.ts';
import { firstChars, firstLine } from '../../../../common/text/cut-text.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import type { Services } from '../../../services.ts';
import { withoutValues } from '../vault/without-values.ts';

interface Capture {
  conversationId: string;
  clientId: string;
  value: string;
  description?: string;
}

/** Stores what the person gave to a chat through its secure input. A second submit finds the first one's secret. */
export function captureSecret(
  { secrets: vault, chats }: Pick<Services, 'secrets' | 'chats'>,
  capture: Capture,
): Promise<SecretInfo> {
  const { conversationId, clientId, value } = capture;
  const id = `sec_${sha256Hex(clientId).slice(0, 32)}`;
  return vault.captures.run(async () => {
    const stored = vault.find(id);
    if (stored?.row.conversationId === conversationId) return vault.info(stored.row, stored.group);
    if (stored) throw new OstrelError('forbidden', 'This capture belongs to another chat.');
    if (!chats.get(conversationId)) throwNotFound('Chat');
    const description = capture.description?.trim() ?? '';
    // Cleaned before the cut, which could leave a piece of the value that no masking knows.
    const words = withoutValues([{ id, kind: 'note', stored: value }])(description);
    const label = firstChars(firstLine(words).trim(), 80) || 'Secret given in chat';
    return vault.save({ id, label, kind: 'note', value, description, conversationId });
  });
}
