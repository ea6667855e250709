import { toJson } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { joinTexts, marksOf, textOfLines } from '../../../../common/text/joined-texts.ts';
import type { Services } from '../../../services.ts';
import { markedNotes } from '../../../storage/chats/chat-notes.ts';
import { requireChat } from './require-chat.ts';
import type { TableRules } from './table-kind.ts';

export function chatNotesRules({ db }: Services): TableRules {
  const notesHere = (id: string) => db.get<JsonObject>('SELECT * FROM chat_notes WHERE conversation_id = ?', [id]);
  return {
    hasLater: (id, came) => {
      const here = notesHere(id);
      return here !== undefined && joinedNotes(here, came).text !== here.text;
    },
    write: ({ id, state, store }) => {
      requireChat(db, id);
      const here = notesHere(id);
      const joined = here ? joinedNotes(here, state) : state;
      store(joined);
      return joined.text === state.text ? undefined : 'merged';
    },
    drop: (id) => void db.run('DELETE FROM chat_notes WHERE conversation_id = ?', [id]),
  };
}

/** Whatever two PCs wrote apart, and the same on both. */
function joinedNotes(here: JsonObject, came: JsonObject): JsonObject {
  const joined = joinTexts(markedNotes(here), markedNotes(came));
  const text = textOfLines(joined);
  const later = Number(here.updated_at) > Number(came.updated_at) ? here : came;
  const version = Math.max(Number(here.version), Number(came.version));
  const isNew = text !== here.text && text !== came.text;
  return { ...came, ...later, text, lines: toJson(marksOf(joined)), version: isNew ? version + 1 : version };
}
