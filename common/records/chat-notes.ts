/** The one shared text of a chat. A chat without notes has the empty text at version 0. */
export interface ChatNotes {
  conversationId: string;
  text: string;
  /** Counts the saves. */
  version: number;
  updatedAt?: number;
  updatedBy?: string;
}

export const maxNotesLength = 30_000;
