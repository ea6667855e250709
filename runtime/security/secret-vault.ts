/** What the runtime needs of the secrets vault so far. The vault itself is not built yet. */
export interface SecretVault {
  /** The text with every stored secret value masked. */
  redact(text: string): string;
  /** Without their values; `conversationId` is the chat a secret was typed into. */
  list(): { id: string; conversationId?: string }[];
}
