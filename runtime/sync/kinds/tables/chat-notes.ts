import { toJson } from '../../../../common/columns.ts';
import { isHumanId } from '../../../../common/ids.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { type Clash, joinTexts, marksOf, textOfLines } from '../../../../common/text/joined-texts.ts';
import { quoted } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import { markedNotes } from '../../../storage/chats/chat-notes.ts';
import { tellOfClash } from '../../files/data/tell-of-clash.ts';
import { requireChat } from './require-chat.ts';
import type { TableRules } from './table-kind.ts';

export function chatNotesRules(services: Services): TableRules {
  const { db, clock } = services;
  const notesHere = (id: string) => db.get<JsonObject>('SELECT * FROM chat_notes WHERE conversation_id = ?', [id]);
  return {
    hasLater: (id, came) => {
      const here = notesHere(id);
      return here !== undefined && joinedNotes(here, came, clock.now()).state.text !== here.text;
    },
    write: ({ id, state, store }) => {
      requireChat(db, id);
      const here = notesHere(id);
      const { state: joined, clash } = here ? joinedNotes(here, state, clock.now()) : { state };
      store(joined);
      if (clash) db.afterCommit(() => tellOfClashInNotes(services, id, clash));
      return joined.text === state.text ? undefined : 'merged';
    },
    drop: (id) => void db.run('DELETE FROM chat_notes WHERE conversation_id = ?', [id]),
  };
}

/** Whatever two PCs wrote apart, and the same on both. */
function joinedNotes(here: JsonObject, came: JsonObject, now: number): { state: JsonObject; clash?: Clash } {
  const joined = joinTexts(markedNotes(here), markedNotes(came, now));
  const [text, lines, { clash }] = [textOfLines(joined), toJson(marksOf(joined)), joined];
  if (text === came.text) return { state: { ...came, lines } };
  if (text === here.text) return { state: { ...here, lines } };
  const [, last] = [here, came].sort(
    (a, b) => Number(a.updated_at) - Number(b.updated_at) || (String(a.updated_by) < String(b.updated_by) ? -1 : 1),
  );
  const version = Math.max(Number(here.version), Number(came.version)) + 1;
  return { state: { ...came, ...last, text, lines, version }, clash };
}

function tellOfClashInNotes({ chats, notifications }: Services, conversationId: string, clash: Clash): void {
  const people = chats.members(conversationId).flatMap(({ memberId }) => (isHumanId(memberId) ? memberId : []));
  const title = `the notes of ${quoted(chats.get(conversationId)?.title ?? 'a chat', 60)}`;
  tellOfClash({ notifications }, people, clash, {
    title,
    route: `#/chat/${conversationId}`,
    tag: `clash:${conversationId}`,
  });
}
