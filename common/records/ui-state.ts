import type { Attachment } from './message.ts';

/** The answer of `ui.state`; the maps are by chat id. */
export interface UiState {
  drafts: Record<string, string>;
  secretDrafts?: Record<string, string[]>;
  draftFiles?: Record<string, Attachment[]>;
  /** By them, what several devices send of one draft is one line. */
  draftIds?: Record<string, string>;
  lastConversationId?: string;
}
