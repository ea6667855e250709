import type { ChatNotes } from '../../../common/records/chat-notes.ts';
import { maskAllBut, masksIn, putValuesBack } from '../../security/secrets/masking/values-behind.ts';
import type { Services } from '../../services.ts';
import { companyPcOf } from '../../visibility/company-chats.ts';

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
  services: Pick<Services, 'kv' | 'secrets' | 'devices'>,
  { conversationId, text, onlyOver }: NotesRequest,
): Promise<ChatNotes> | undefined {
  const companyPc = companyPcOf(services, conversationId);
  if (!companyPc) return undefined;
  if (text === undefined) return notesThere(services, companyPc, { conversationId });
  return saveThere(services, companyPc, { conversationId, text, onlyOver });
}

/** A value of this PC's vault stays here, unless the notes had it before: masked there, it would be lost to all others. */
async function saveThere(
  services: Pick<Services, 'secrets' | 'devices'>,
  companyPc: string,
  request: NotesRequest & { text: string },
) {
  const { conversationId, text } = request;
  const redact = (given: string) => services.secrets.redact(given);
  const send = (sent: string) =>
    services.devices.call(companyPc, 'notes.save', { ...request, text: sent }) as Promise<ChatNotes>;
  if (masksIn(redact(text)).length === 0) return send(text);
  const known = (await notesThere(services, companyPc, { conversationId })).text;
  const back = putValuesBack(known, text, redact, { handlesWork: true });
  return send(maskAllBut(known, 'text' in back ? back.text : text, redact));
}

function notesThere(services: Pick<Services, 'devices'>, companyPc: string, request: NotesRequest): Promise<ChatNotes> {
  return services.devices.call(companyPc, 'notes.get', request) as Promise<ChatNotes>;
}
