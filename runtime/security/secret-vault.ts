import type { FoundSecret } from '../../common/redaction/find-secrets.ts';

/** What secrets and their groups are listed with. Never a value. */
export interface SecretFacts {
  id: string;
  label: string;
  kind: string;
  description?: string;
  /** The catalog file it is listed in. */
  route?: string;
  tags?: string[];
  /** The site or program it was saved from. */
  source?: string;
  uses?: number;
  lastUsedAt?: number;
}

export interface SecretInfo extends SecretFacts {
  /** The chat it was typed into. */
  conversationId?: string;
  /** The agent that made it. */
  createdBy?: string;
  /** Both set on a field of a group. */
  group?: { id: string };
  field?: string;
}

export interface SecretField {
  id: string;
  field: string;
  kind: string;
  value: string;
}

/** What the runtime needs of the secrets vault so far. The vault itself is not built yet. */
export interface SecretVault {
  /** The text with every stored secret value masked. */
  redact(text: string): string;
  list(): SecretInfo[];
  /** Logins, cards and other secrets of several fields. */
  groups(): SecretFacts[];
  /** Stores a secret under the given id; fails when the value is refused. */
  save(secret: SecretFacts & { value: string }): Promise<unknown>;
  saveGroup(group: SecretFacts & { fields: SecretField[] }): Promise<unknown>;
  remove(id: string): unknown;
  /** Stores the finds as secrets of a chat, one capture at a time, and gives the text with their handles. */
  storeFoundSecrets(text: string, found: FoundSecret[], chatId: string): Promise<{ text: string }>;
}
