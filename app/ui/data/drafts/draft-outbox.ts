import { isPlainObject } from '../../../../common/json.ts';
import type { Attachment } from '../../../../common/records/message.ts';
import { Outbox } from '../storage/outbox.ts';
import type { SharedState } from './sent-elsewhere.ts';

export interface DraftSave {
  conversationId: string;
  at: number;
  text: string;
  attachments: Attachment[];
  secrets?: string[];
  draftId?: string;
  /** The marks of what the runtime may hold, as far as its page knew. */
  before?: string[];
  shared?: readonly SharedState[];
}

/** The drafts that the runtime does not have yet, one for each chat. */
export const draftOutbox = new Outbox<DraftSave>({
  prefix: 'draft:',
  key: ({ conversationId }) => conversationId,
  at: ({ at }) => at,
  valid: (value): value is DraftSave =>
    isPlainObject(value) &&
    typeof value.conversationId === 'string' &&
    typeof value.text === 'string' &&
    Array.isArray(value.attachments),
});
