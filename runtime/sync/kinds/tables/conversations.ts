import { jsonObject, toJson } from '../../../../common/columns.ts';
import { isCompanyRoom } from '../../../../common/ids.ts';
import { asObjects, type JsonObject } from '../../../../common/json.ts';
import type { ChatSettings } from '../../../../common/records/conversation.ts';
import { markCompanyRoom } from '../../../org/chats/company-room-settings.ts';
import { removeLikeElsewhere } from '../../../org/chats/remove-in-steps.ts';
import { seeToLeftElsewhere } from '../../../org/taken-away/left-chat.ts';
import type { Services } from '../../../services.ts';
import { ConversationStore } from '../../../storage/chats/conversation-store.ts';
import { SyncUnits } from '../../../storage/sync-units/sync-units.ts';
import { announceChat } from './announce-record.ts';
import { placeBeforeFirst } from './earlier-lines.ts';
import { mergeMembers } from './merge-members.ts';
import type { TableRules } from './table-kind.ts';
import { openedAnew, outlivesRemoval, sendThreadAgain } from './task-threads.ts';

/** A chat with its members. What each of them has read travels by itself. */
export function conversationRules(services: Services): TableRules {
  const { db } = services;
  const [chats, units] = [new ConversationStore(db), new SyncUnits(db)];

  /** Once the chat above it is removed, a sub-chat stands on top, whichever of the two comes first. */
  const placed = (row: JsonObject): JsonObject => {
    const { parentId, ...settings } = jsonObject<ChatSettings>(row.settings) ?? {};
    const isOrphan = parentId !== undefined && units.get('conversations', parentId)?.gone === true;
    return isOrphan ? { ...row, settings: toJson(settings) } : row;
  };

  return {
    staysRemoved: true,
    // The room of a task has the task's id, each time that it is opened.
    isMadeAnew: ({ created_at }, removedAt) => Number(created_at) > removedAt,
    has: (id) => chats.has(id),
    view: (row, id) => ({ ...row, members: chats.syncMembers(id) }),
    compared: (state) => ({ ...state, members: asObjects(state.members).map(({ read_id: _, ...member }) => member) }),
    outlives: (id, arrival) => {
      if (!outlivesRemoval(services, id, arrival)) return false;
      db.run('UPDATE conversations SET created_at = ? WHERE id = ?', [arrival.at + 1, id]);
      announceChat(services, id);
      sendThreadAgain(services, id);
      return true;
    },
    comesBack: (id) => units.get('tasks', id)?.gone === false,
    write: ({ id, state: { members, ...row }, existed, store }) => {
      const anew = existed ? openedAnew(services, id, row) : undefined;
      if (anew?.where === 'there') sendThreadAgain(services, id);
      const created_at = anew?.at ?? row.created_at;
      store(placed(markCompanyRoom({ ...row, created_at, id })), { last_seq: placeBeforeFirst(db, id) });
      const before = chats.members(id);
      const areMerged = mergeMembers(db, id, members);
      const isThere = new Set(chats.members(id).map(({ memberId }) => memberId));
      for (const { memberId } of before)
        if (!isThere.has(memberId)) seeToLeftElsewhere(services, { chatId: id, memberId });
      return areMerged || anew?.where === 'here' ? 'merged' : undefined;
    },
    drop: (id) => {
      const chat = chats.get(id);
      if (!chat || isCompanyRoom(id)) return;
      for (const subChatId of chats.subChatIds(id)) {
        db.run("UPDATE conversations SET settings = json_remove(settings, '$.parentId') WHERE id = ?", [subChatId]);
        services.chats.emitConversation(subChatId);
      }
      removeLikeElsewhere(services, chat);
    },
  };
}
