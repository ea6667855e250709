import type { FoundSecret } from '../../common/redaction/find-secrets.ts';

/** What the runtime needs of the secrets vault so far. The vault itself is not built yet. */
export interface SecretVault {
  /** The text with every stored secret value masked. */
  redact(text: string): string;
  /** Without their values; `conversationId` is the chat a secret was typed into. */
  list(): { id: string; conversationId?: string }[];
  /** Stores the finds as secrets of a chat, one capture at a time, and gives the text with their handles. */
  storeFoundSecrets(text: string, found: FoundSecret[], chatId: string): Promise<{ text: string }>;
}
