import type { ChatNotes } from '../../../common/records/chat-notes.ts';
import type { Services } from '../../services.ts';
import { companyPcOf } from './company-chats.ts';

/** With a text, it replaces the notes. */
export interface NotesRequest {
  conversationId: string;
  text?: string;
  /** The version that it replaces, and no other. */
  onlyOver?: number;
}

/**
 * On a member's PC: the notes of a chat of the company are there, where everybody else reads them. Nothing for any other
 * chat.
 */
export function companyNotes(
  services: Services,
  { conversationId, text, onlyOver }: NotesRequest,
): Promise<ChatNotes> | undefined {
  const companyPc = companyPcOf(services, conversationId);
  if (!companyPc) return undefined;
  const answer =
    text === undefined
      ? services.devices.call(companyPc, 'notes.get', { conversationId })
      : services.devices.call(companyPc, 'notes.save', {
          conversationId,
          text: services.secrets.redact(text),
          onlyOver,
        });
  return answer as Promise<ChatNotes>;
}
