import { dropUndefined } from '../../../common/columns.ts';
import { isParamId, readId, readString } from '../../../common/fields/params.ts';
import { isPlainObject } from '../../../common/json.ts';
import type { Attachment } from '../../../common/records/message.ts';
import type { UiState } from '../../../common/records/ui-state.ts';
import { ConversationStore } from '../../org/chats/stores/conversation-store.ts';
import { refuseKeysWithoutVault } from '../../security/capture-on-post.ts';
import type { RpcHandler, RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { lastChatId, rememberLastChat } from '../callers/last-chat.ts';
import { personCallerOf } from '../callers/person-caller.ts';
import { maxAttachments } from '../chats/messages/line-params.ts';
import { readChatSecretIds } from '../chats/read-chat-secret-ids.ts';
import { is, nullable, takes } from '../schema.ts';

const maxDrafts = 500;
const maxDraftText = 100_000;

export function addDraftMethods(registry: RpcRegistry): void {
  registry.add(
    'ui.state',
    { agent: 'open', person: 'member', params: takes('The drafts and the last chat.') },
    uiState,
  );
  registry.add(
    'ui.saveDraft',
    {
      agent: 'open',
      params: takes("Keeps a chat's unsent line.", {
        conversationId: is.id,
        text: is.text(),
        attachments: nullable(is.list()),
        secrets: nullable(is.list()),
      }),
    },
    saveDraft,
  );
}

const uiState: RpcHandler = (_, context): UiState => {
  if (personCallerOf(context)) return { drafts: {} };
  const { db, kv, chats } = context.services;
  const state: UiState = { drafts: {} };
  for (const { chatId, text, secretIds, attachments } of new ConversationStore(db).openDrafts(maxDrafts)) {
    const files = cleanDraftAttachments(attachments);
    if (text) state.drafts[chatId] = text;
    if (secretIds.length > 0) state.secretDrafts = { ...state.secretDrafts, [chatId]: secretIds };
    if (files.length > 0) state.draftFiles = { ...state.draftFiles, [chatId]: files };
  }
  const lastChat = chats.get(lastChatId(kv) ?? '');
  return lastChat && lastChat.archivedAt === undefined ? { ...state, lastConversationId: lastChat.id } : state;
};

const saveDraft: RpcHandler = (params, context) => {
  const { services } = context;
  const chatId = readId(params, 'conversationId');
  const text = readString(params, 'text', { max: maxDraftText, allowEmpty: true, multiline: true });
  // A line refused for its key goes back into the draft, which would store the key after all.
  refuseKeysWithoutVault(services, text);
  const secretIds = readChatSecretIds(services, chatId, params.secrets);
  services.chats.saveDraft(chatId, text, cleanDraftAttachments(params.attachments), secretIds);
  rememberLastChat(context, chatId);
  return { ok: true };
};

/** Lenient, so that one odd attachment never costs the person their text. */
function cleanDraftAttachments(list: unknown): Attachment[] {
  const amount = (value: unknown) => (Number.isFinite(value) && Number(value) >= 0 ? Number(value) : undefined);
  const entries = Array.isArray(list) ? list.slice(0, maxAttachments).filter(isPlainObject) : [];
  return entries.flatMap(({ fileId, name, mime, size, width, height, durationMs }) => {
    if (!isParamId(fileId) || typeof name !== 'string' || typeof mime !== 'string') return [];
    const measures = dropUndefined({ width: amount(width), height: amount(height), durationMs: amount(durationMs) });
    return { fileId, name: name.slice(0, 200), mime: mime.slice(0, 120), size: amount(size) ?? 0, ...measures };
  });
}
