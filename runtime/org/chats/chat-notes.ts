import { eachField } from '../../../common/columns.ts';
import type { PeerAnswer } from '../../../common/devices/peer-answer.ts';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { asNumber, asObject, asText } from '../../../common/json.ts';
import { type ChatNotes, maxNotesLength } from '../../../common/records/chat-notes.ts';
import { maskAllBut, masksIn, putValuesBack } from '../../security/secrets/masking/values-behind.ts';
import type { Services } from '../../services.ts';
// biome-ignore lint/style/noRestrictedImports: this is the door.
import { readChatNotes, writeChatNotes } from '../../storage/chats/chat-notes.ts';
import { keepValues } from '../../tools/pipeline/keep-values.ts';
import { companyPcOf } from '../../visibility/company-chats.ts';

// The one text that all members of a chat edit. On a member's PC, the notes of a chat of the company are there, where everybody
// else reads them.

type Needs = Pick<Services, 'db' | 'clock' | 'bus' | 'pcs' | 'kv' | 'secrets' | 'devices'>;

export async function chatNotes(services: Needs, conversationId: string): Promise<ChatNotes> {
  const companyPc = companyPcOf(services, conversationId);
  return companyPc ? notesThere(services, companyPc, conversationId) : readChatNotes(services, conversationId);
}

interface NotesChange {
  conversationId: string;
  /** The member who writes. */
  by: string;
  /** Who reads every text masked would write a mask over its value. */
  readsMasked: boolean;
  /** A whole text replaces whatever stands there; a change is made in what stands there now. */
  text: string | ((present: string) => string);
  /** The version that it replaces, and no other. */
  onlyOver?: number;
}

/** All who change notes do it here. */
export async function changeChatNotes(services: Needs, change: NotesChange): Promise<ChatNotes> {
  const { conversationId, by, readsMasked, text, onlyOver } = change;
  const changed = ({ text: present, version }: ChatNotes) => {
    if (onlyOver !== undefined && onlyOver !== version)
      throw new OstrelError('conflict', 'The notes have changed meanwhile.', { details: { conversationId } });
    const next = typeof text === 'string' ? text : text(present);
    if (next.length > maxNotesLength)
      throwBadRequest(
        `Nothing was written: the notes hold at most ${maxNotesLength} characters. I shorten them first.`,
      );
    return readsMasked ? keepValues(services, present, next, 'these notes').text : next;
  };
  const companyPc = companyPcOf(services, conversationId);
  // Nothing may come between reading and writing those here.
  if (!companyPc) return writeChatNotes(services, conversationId, changed(readChatNotes(services, conversationId)), by);
  if (typeof text === 'string') return saveThere(services, companyPc, { conversationId, text, onlyOver });
  const there = await notesThere(services, companyPc, conversationId);
  return saveThere(services, companyPc, { conversationId, text: changed(there), onlyOver: there.version });
}

/** A value of this PC's vault stays here, unless the notes had it before: masked there, it would be lost to all others. */
async function saveThere(
  services: Pick<Services, 'secrets' | 'devices'>,
  companyPc: string,
  request: { conversationId: string; text: string; onlyOver?: number },
) {
  const { conversationId, text } = request;
  const redact = (given: string) => services.secrets.redact(given);
  const send = async (sent: string) =>
    notesIn(await services.devices.call(companyPc, 'notes.save', { ...request, text: sent }), conversationId);
  if (masksIn(redact(text)).length === 0) return send(text);
  const known = (await notesThere(services, companyPc, conversationId)).text;
  const back = putValuesBack(known, text, redact, { handlesWork: true });
  return send(maskAllBut(known, 'text' in back ? back.text : text, redact));
}

async function notesThere(
  services: Pick<Services, 'devices'>,
  companyPc: string,
  conversationId: string,
): Promise<ChatNotes> {
  return notesIn(await services.devices.call(companyPc, 'notes.get', { conversationId }), conversationId);
}

/** An answer without notes must not count as empty ones: a change made in those would replace what stands there. */
function notesIn(answer: PeerAnswer, conversationId: string): ChatNotes {
  const { text, version, updatedAt, updatedBy } = asObject(answer);
  const saves = asNumber(version);
  if (typeof text !== 'string' || saves === undefined) throwUnavailable("The company's PC did not send the notes.");
  const saved = { updatedAt: asNumber(updatedAt), updatedBy: asText(updatedBy) || undefined };
  return eachField<ChatNotes>({ conversationId, text, version: saves, ...saved });
}
