import type { Sent } from '../../../../common/methods/methods.ts';
import { maxChatTitle } from '../../../../common/written-limits.ts';
import { askText } from '../../controls/layers/ask.ts';
import { runOrNotify, showToast } from '../../controls/notices/toasts.ts';
import { pickFiles } from '../../controls/pick-files.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { missingFiles } from '../../data/files/photos-and-files.ts';
import { uploadFile } from '../../data/files/upload-file.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { isOnPc } from '../../foundation/platform.ts';
import { canOpenWithSystem } from '../../pane/contents/path-menu.ts';
import { squareAvatarPng } from '../../team/profile/editor/square-avatar-png.ts';

/** False after a failure, which is shown under the given title. */
export async function updateChat(
  { id }: Chat,
  fields: Omit<Sent<'chats.update'>, 'id'>,
  failureTitle = 'Could not save',
): Promise<boolean> {
  return (await runOrNotify(() => rpc.call('chats.update', { id, ...fields }), failureTitle)) !== undefined;
}

export async function renameChat(chat: Chat): Promise<void> {
  const title = await askText({
    title: 'Rename chat',
    label: 'Chat name',
    maxChars: maxChatTitle,
    value: chat.title.trim() || chatTitle(chat),
  });
  if (title && title !== chat.title) await updateChat(chat, { title }, 'Could not rename');
}

export async function changeChatImage(chat: Chat): Promise<void> {
  const failure = 'Could not change the image';
  const [file] = await pickFiles({ accept: 'image/*' });
  // All who are in the chat get it: a photo would tell them where it was taken.
  const stored = file && (await runOrNotify(async () => uploadFile(await squareAvatarPng(file), 'chat.png'), failure));
  if (stored) await updateChat(chat, { settings: { image: stored.id } }, failure);
}

export async function exportChat({ id }: Chat): Promise<void> {
  const result = await runOrNotify(() => rpc.call('chats.export', { conversationIds: [id] }), 'Could not export');
  if (!result) return;
  const { dir, missing } = result;
  const body = missing > 0 ? `${dir}, ${missingFiles(missing)}` : dir;
  showToast({ title: isOnPc ? 'Chat exported' : pcText('Chat exported to this PC'), body }, 10_000);
  if (canOpenWithSystem()) await rpc.call('files.openPath', { path: dir }).catch(() => {});
}
