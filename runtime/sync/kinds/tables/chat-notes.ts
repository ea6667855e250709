import { toJson } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { joinTexts, marksOf, textOfLines } from '../../../../common/text/joined-texts.ts';
import type { Services } from '../../../services.ts';
import { markedNotes } from '../../../storage/chats/chat-notes.ts';
import { requireChat } from './require-chat.ts';
import type { TableRules } from './table-kind.ts';

export function chatNotesRules({ db, clock }: Services): TableRules {
  const notesHere = (id: string) => db.get<JsonObject>('SELECT * FROM chat_notes WHERE conversation_id = ?', [id]);
  return {
    hasLater: (id, came) => {
      const here = notesHere(id);
      return here !== undefined && joinedNotes(here, came, clock.now()).text !== here.text;
    },
    write: ({ id, state, store }) => {
      requireChat(db, id);
      const here = notesHere(id);
      const joined = here ? joinedNotes(here, state, clock.now()) : state;
      store(joined);
      return joined.text === state.text ? undefined : 'merged';
    },
    drop: (id) => void db.run('DELETE FROM chat_notes WHERE conversation_id = ?', [id]),
  };
}

/** Whatever two PCs wrote apart, and the same on both. */
function joinedNotes(here: JsonObject, came: JsonObject, now: number): JsonObject {
  const joined = joinTexts(markedNotes(here), markedNotes(came, now));
  const [text, lines] = [textOfLines(joined), toJson(marksOf(joined))];
  if (text === came.text) return { ...came, lines };
  if (text === here.text) return { ...here, lines };
  const [, last] = [here, came].sort(
    (a, b) => Number(a.updated_at) - Number(b.updated_at) || (String(a.updated_by) < String(b.updated_by) ? -1 : 1),
  );
  return { ...came, ...last, text, lines, version: Math.max(Number(here.version), Number(came.version)) + 1 };
}
