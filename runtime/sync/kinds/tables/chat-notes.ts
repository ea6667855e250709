import type { Services } from '../../../services.ts';
import { requireChat } from './require-chat.ts';
import type { TableRules } from './table-kind.ts';

export function chatNotesRules({ db }: Services): TableRules {
  return {
    write: ({ id, state, store }) => {
      requireChat(db, id);
      store(state);
    },
    drop: (id) => void db.run('DELETE FROM chat_notes WHERE conversation_id = ?', [id]),
  };
}
