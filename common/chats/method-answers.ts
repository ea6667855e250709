// What the chat and message methods answer, beyond the plain records.
import type { Message } from '../records/message.ts';

export interface SearchHit {
  message: Message;
  conversationTitle: string;
  snippet: string;
}

/** An agent's own line comes back with notes on the blocks that could not be used, and on whom it did not reach. */
export interface SentMessage extends Message {
  repair?: string[];
}

export interface LineReceipt {
  /** The names of the other devices that hold the line. */
  on: string[];
  /** The members who can see it on a device of theirs. */
  members: string[];
}

export interface ChatExport {
  dir: string;
  chats: number;
  messages: number;
  files: number;
  /** Files that only PCs have which did not give them now. */
  missing: number;
}
