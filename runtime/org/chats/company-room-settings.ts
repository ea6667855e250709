import { jsonObject, type Row, toJson } from '../../../common/columns.ts';
import { isCompanyRoom } from '../../../common/ids.ts';
import { isPlainObject } from '../../../common/json.ts';
import type { ChatSettings } from '../../../common/records/conversation.ts';
import { pruneChatSettings } from '../../models/chat-model-choice.ts';

/** The company room always carries its two flags, and no other chat is the default room. */
export function settingsToStore(chatId: unknown, settings: ChatSettings): ChatSettings {
  const flags = isCompanyRoom(chatId) ? { room: true, defaultRoom: true } : { defaultRoom: undefined };
  return pruneChatSettings({ ...settings, ...flags });
}

/** The same rule for a `conversations` row from another PC or a stored copy; the room is never archived. */
export function markCompanyRoom(row: Row): Row {
  const asObject = isPlainObject(row.settings);
  const settings = jsonObject<ChatSettings>(asObject ? toJson(row.settings) : row.settings) ?? {};
  if (!isCompanyRoom(row.id) && !('defaultRoom' in settings)) return row;
  const marked = settingsToStore(row.id, settings);
  return { ...row, settings: asObject ? marked : toJson(marked), ...(isCompanyRoom(row.id) && { archived_at: null }) };
}
