import { maxLineSecrets } from '../../../../../common/chats/line-limits.ts';
import type { PopoverProps } from '../../../controls/layers/popover.tsx';
import { Menu } from '../../../controls/menus/menu.tsx';
import { sectionOf } from '../../../controls/menus/menu-sections.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import { pickFiles } from '../../../controls/pick-files.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { draftOf } from '../../../data/drafts/drafts.ts';
import { pickOnPc, picksOnPc } from '../../../data/files/pick-on-pc.ts';
import { mayCall } from '../../../data/may-change.ts';
import { onPhone } from '../../../foundation/layout.ts';
import { hostFeature } from '../../../foundation/link/native/native-port.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { composerPrefill } from '../../../foundation/page-signals.ts';
import { limitedApp, secretsAllowed } from '../../../foundation/platform.ts';
import { pasteClipboardPicture } from '../../../phone/clipboard-picture.ts';
import { addAttachments, attachFiles } from './attach-files.ts';
import { startRecording } from './recording/start-recording.ts';
import { sendOptions } from './send-options.ts';
import { taskFromComposer } from './task-from-composer.ts';
import type { Submit } from './use-submit.ts';

interface PlusMenuProps extends Pick<PopoverProps, 'open' | 'anchor' | 'onClose' | 'returnFocusTo'> {
  chat: Chat;
  submit: Submit;
  onSecret(): void;
}

export function PlusMenu({ chat, submit, onSecret, ...popover }: PlusMenuProps) {
  const pick = (choice: Parameters<typeof pickFiles>[0]) => async () => attachFiles(chat.id, await pickFiles(choice));
  const pickStored = (kind: 'files' | 'images') => async () => addAttachments(chat.id, await pickOnPc(kind));
  const takesSecret =
    secretsAllowed && mayCall(chat, 'secrets.capture') && draftOf(chat.id).secrets.length < maxLineSecrets;
  const additions = sectionOf([
    {
      label: 'Files',
      icon: 'paperclip',
      onSelect: picksOnPc ? pickStored('files') : pick({ multiple: true }),
    },
    {
      label: 'Photos & videos',
      icon: 'image',
      onSelect: picksOnPc ? pickStored('images') : pick({ multiple: true, accept: 'image/*,video/*' }),
    },
    onPhone() && { label: 'Take photo', icon: 'camera', onSelect: pick({ accept: 'image/*', capture: 'environment' }) },
    hostFeature('clip') && {
      label: 'Paste picture from clipboard',
      icon: 'copy',
      onSelect: () => attachClipboardPicture(chat.id),
    },
    !limitedApp && {
      label: 'Record audio',
      icon: 'microphone',
      onSelect: () => startRecording(chat.id, 'audio'),
    },
    { label: 'Record video', icon: 'video-camera', onSelect: () => startRecording(chat.id, 'video') },
    takesSecret && { label: 'Secret', icon: 'key', onSelect: onSecret },
    canCall('tasks.addLine') && { label: 'Task', icon: 'list-checks', onSelect: () => makeTask(chat) },
  ]);
  return (
    <Menu
      {...popover}
      label="Add"
      placement="top-start"
      width={280}
      sections={[additions, sendOptions(chat, submit)]}
    />
  );
}

async function attachClipboardPicture(chatId: string): Promise<void> {
  const picture = await pasteClipboardPicture();
  if (typeof picture === 'string') showToast({ title: picture });
  else await attachFiles(chatId, [picture]);
}

function makeTask(chat: Chat): void {
  const text = draftOf(chat.id)
    .text.trim()
    .replace(/^\/task(?:\s+|$)/, '');
  if (text) void taskFromComposer(chat, text);
  else composerPrefill.value = { conversationId: chat.id, text: '/task ' };
}
