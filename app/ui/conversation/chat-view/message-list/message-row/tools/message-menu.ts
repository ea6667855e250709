import { chatKind } from '../../../../../../../common/chats/chat-kind.ts';
import type { Deed } from '../../../../../../../common/methods/members-pc.ts';
import type { Attachment } from '../../../../../../../common/records/message.ts';
import { type MenuItem, sectionOf } from '../../../../../controls/menus/menu-sections.ts';
import type { MenuBuilder } from '../../../../../controls/menus/use-context-menu.ts';
import { chatsById } from '../../../../../data/chats/chat-store.ts';
import type { Line } from '../../../../../data/lines/line.ts';
import { offer, type RecordMenu } from '../../../../../data/may-change.ts';
import { canCall } from '../../../../../foundation/link/session.ts';
import { rememberTarget } from '../../../../../foundation/page-signals.ts';
import { isPcWindow } from '../../../../../foundation/platform.ts';
import { openAttachment, showFileInFolder } from '../../../../attachments/open-attachment.ts';
import {
  canDeleteMessage,
  canEditMessage,
  canRemember,
  copyMessageText,
  deleteMessage,
  taskFromMessage,
} from './line-actions.ts';
import { canReply, replyToLine } from './reply-to-line.ts';
import { saveSecretFromMessage, selectionToSave } from './save-secret.ts';

type Opened = Parameters<MenuBuilder>[0];

export function messageMenu(line: Line, { touch, at }: Opened, { edit }: { edit(): void }): RecordMenu {
  const selection = touch || !line.body || line.state === 'streaming' ? '' : selectionIn(at);
  const secret = selectionToSave(line, selection);
  const chat = chatsById.peek(line.conversationId);
  const givesTask = canReply(line) && chat && chatKind(chat) !== 'system';
  const item = (deed: Deed | 'reads', shown: MenuItem) => offer(chat ?? {}, deed, shown);
  return [
    sectionOf(line.attachments.flatMap(attachmentItems).map((shown) => item('reads', shown))),
    sectionOf([
      canReply(line) &&
        item('messages.send', { label: 'Reply', icon: 'arrow-bend-up-left', onSelect: () => replyToLine(line) }),
      touch &&
        line.body.trim() !== '' &&
        item('reads', { label: 'Copy', icon: 'copy', onSelect: () => copyMessageText(line.body) }),
      givesTask &&
        item('tasks.addLine', {
          label: 'New task from this message',
          icon: 'list-checks',
          onSelect: () => taskFromMessage(line),
        }),
      selection !== '' &&
        item('reads', { label: 'Copy selection', icon: 'copy', onSelect: () => copyMessageText(selection) }),
      Boolean(secret) &&
        item('reads', { label: 'Save as secret', icon: 'key', onSelect: () => saveSecretFromMessage(line, secret) }),
      canEditMessage(line) && item('messages.edit', { label: 'Edit', icon: 'pencil-simple', onSelect: edit }),
      canRemember(line) &&
        item('references.remember', {
          label: 'Remember why…',
          icon: 'brain',
          onSelect: () => (rememberTarget.value = line),
        }),
      canDeleteMessage(line) &&
        item('messages.delete', { label: 'Delete', icon: 'trash', danger: true, onSelect: () => deleteMessage(line) }),
    ]),
  ];
}

function attachmentItems(file: Attachment): MenuItem[] {
  const open: MenuItem = { label: `Open ${file.name}`, icon: 'paperclip', onSelect: () => openAttachment(file) };
  if (!isPcWindow || !canCall('files.open')) return [open];
  return [open, { label: `Show ${file.name} in folder`, icon: 'folder', onSelect: () => showFileInFolder(file) }];
}

function selectionIn(row: Element): string {
  const selection = getSelection();
  const text = selection?.containsNode(row, true) ? selection.toString() : '';
  return text.trim() && text;
}
