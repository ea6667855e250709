import { is } from '../fields/is.ts';
import type { ChatNotes } from '../records/chat-notes.ts';
import { maxNotesLength } from '../records/chat-notes.ts';
import { method, reading } from './method.ts';

const chat = { conversationId: is.id };
export const chatNotesMethods = {
  'notes.get': method<ChatNotes>().takesOnly("Gives a chat's shared notes.", chat),
  'notes.meta': reading<Omit<ChatNotes, 'text'> & { size: number }>().takesOnly(
    "Gives the version and size of a chat's shared notes, without their text.",
    chat,
  ),
  'notes.save': method<ChatNotes>().takesOnly(
    "Replaces a chat's shared notes. The last write wins, whatever its baseVersion, unless it names its onlyOver.",
    {
      ...chat,
      text: is.words(maxNotesLength, { allowEmpty: true }).bounded(),
      baseVersion: is.integer(0).bounded().maybe().unread(),
      /** Refused when the notes have another version by now. */
      onlyOver: is.integer(0).bounded().maybe(),
    },
  ),
};
