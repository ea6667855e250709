import { liveList } from './live-list.ts';

/** The notes from private chats of which the owner has still to say who may hear of them. */
export const notesToShare = liveList({
  method: 'knowledge.toShare',
  reread: ['knowledge.sharing', 'person.upserted'],
});
