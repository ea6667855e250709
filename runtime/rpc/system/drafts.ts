import { isLineOfDraft } from '../../../common/chats/draft-line.ts';
import { draftMark } from '../../../common/chats/draft-mark.ts';
import { maxAttachments } from '../../../common/chats/line-limits.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { isParamId } from '../../../common/fields/params.ts';
import { isPlainObject } from '../../../common/json.ts';
import { type Attachment, type Draft, isSentIn, type Message } from '../../../common/records/message.ts';
import type { UiState } from '../../../common/records/ui-state.ts';
import { isAgentOrScript, isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { sealDraft, unsealDraft } from '../../security/secrets/capture/sealed-drafts.ts';
import type { Services } from '../../services.ts';
import { ConversationStore } from '../../storage/chats/conversation-store.ts';
import { lastChatId, rememberLastChat } from '../callers/last-chat.ts';
import { colleagueCallerOf } from '../callers/who-calls.ts';
import { readDraftSecretIds } from '../chats/read-chat-secret-ids.ts';
import type { Handler } from '../registrar.ts';

const maxDrafts = 500;

export const getUiState: Handler<'ui.state'> = async (_, context) => {
  if (colleagueCallerOf(context)) return { drafts: {} };
  const { services, scope, secure } = context;
  const { db, kv, chats } = services;
  const seesKeys = secure && isOwnWindowOrDevice(scope);
  const state: UiState = { drafts: {} };
  const drafts = isAgentOrScript(scope) ? [] : new ConversationStore(db).openDrafts(maxDrafts);
  for (const { chatId, id, text, secretIds, attachments } of drafts) {
    const files = cleanDraftAttachments(attachments);
    if (text) state.drafts[chatId] = seesKeys ? await unsealDraft(services, chatId, text) : text;
    if (secretIds.length > 0) state.secretDrafts = { ...state.secretDrafts, [chatId]: secretIds };
    if (files.length > 0) state.draftFiles = { ...state.draftFiles, [chatId]: files };
    if (id) state.draftIds = { ...state.draftIds, [chatId]: id };
  }
  const lastChat = chats.get(lastChatId(kv) ?? '');
  return lastChat && lastChat.archivedAt === undefined ? { ...state, lastConversationId: lastChat.id } : state;
};

export const saveDraft: Handler<'ui.saveDraft'> = async (params, context) => {
  const { services } = context;
  const { conversationId: chatId, text } = params;
  const secretIds = readDraftSecretIds(services, chatId, params.secrets);
  const attachments = cleanDraftAttachments(params.attachments);
  services.chats.require(chatId);
  const stored = services.chats.draft(chatId);
  if (stored && params.before && !(await isKnown(services, chatId, stored, params.before)))
    throw new OstrelError('conflict', 'Another device keeps an unsent line in this chat.');
  rememberLastChat(context, chatId);
  const save = (kept: string) => {
    services.chats.saveDraft(chatId, kept, { id: params.draftId ?? stored?.id, attachments, secretIds });
    if (draftMark(stored ?? { text: '', attachments: [] }) !== draftMark({ text: kept, attachments }))
      services.bus.emit('draft.replaced', { conversationId: chatId });
  };
  await sealDraft(services, chatId, text, save);
  return { ok: true };
};

/**
 * The device that has sent the line may be gone before it has emptied the draft, which would stand in all others. What was
 * added there meanwhile stays.
 */
export function emptySentDraft({ chats, bus }: Services, line: Message): void {
  const { conversationId } = line;
  const draft = chats.draft(conversationId);
  if (!draft?.id || !isLineOfDraft(line.id, draft.id) || !line.body.startsWith(draft.text.trim())) return;
  if (!draft.attachments.every((file) => isSentIn(line.attachments, file))) return;
  if (!draft.secretIds.every((id) => line.meta.secrets?.includes(id))) return;
  chats.saveDraft(conversationId, '');
  bus.emit('draft.replaced', { conversationId });
}

/** A device that may not see a key knows the draft only as it is masked. */
async function isKnown(services: Services, chatId: string, stored: Draft, marks: readonly string[]): Promise<boolean> {
  const text = await unsealDraft(services, chatId, stored.text);
  return [stored, { ...stored, text }].some((draft) => marks.includes(draftMark(draft)));
}

/** Lenient, so that one odd attachment never costs the person their text. */
function cleanDraftAttachments(list: unknown): Attachment[] {
  const amount = (value: unknown) => (Number.isFinite(value) && Number(value) >= 0 ? Number(value) : undefined);
  const entries = Array.isArray(list) ? list.slice(0, maxAttachments).filter(isPlainObject) : [];
  return entries.flatMap(({ fileId, name, mime, size, width, height, durationMs }) => {
    if (!isParamId(fileId) || typeof name !== 'string' || typeof mime !== 'string') return [];
    const measures = dropUndefined({ width: amount(width), height: amount(height), durationMs: amount(durationMs) });
    return { fileId, name: firstChars(name, 200), mime: mime.slice(0, 120), size: amount(size) ?? 0, ...measures };
  });
}
