import { chatKind } from '../../../../../../../common/chats/chat-kind.ts';
import type { Deed } from '../../../../../../../common/methods/changing-methods.ts';
import type { Attachment } from '../../../../../../../common/records/message.ts';
import { writeClipboard } from '../../../../../controls/clipboard.ts';
import { confirmDialog } from '../../../../../controls/layers/ask.ts';
import { type MenuItem, sectionOf } from '../../../../../controls/menus/menu-sections.ts';
import type { MenuBuilder } from '../../../../../controls/menus/use-context-menu.ts';
import { runOrNotify, showToast } from '../../../../../controls/notices/toasts.ts';
import { agentMembers } from '../../../../../data/chats/chat-members.ts';
import { chatsById } from '../../../../../data/chats/chat-store.ts';
import { isOwnLine, type Line } from '../../../../../data/lines/line.ts';
import { lineSummary } from '../../../../../data/lines/line-preview.ts';
import { offer, type RecordMenu } from '../../../../../data/may-change.ts';
import { rpc } from '../../../../../foundation/link/rpc.ts';
import { canCall } from '../../../../../foundation/link/session.ts';
import { rememberTarget } from '../../../../../foundation/page-signals.ts';
import { isPcWindow } from '../../../../../foundation/platform.ts';
import { showTasksAdded } from '../../../../../tasks/task-added-toast.ts';
import { openAttachment, showFileInFolder } from '../../../../attachments/open-attachment.ts';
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

function isOwnFinalText(line: Line): boolean {
  return isOwnLine(line) && line.kind === 'text' && line.state === 'final';
}

function canEditMessage(line: Line): boolean {
  return isOwnFinalText(line) && line.body.trim() !== '' && canCall('messages.edit');
}

function canDeleteMessage(line: Line): boolean {
  return isOwnFinalText(line) && canCall('messages.delete');
}

function canRemember(line: Line): boolean {
  return isOwnFinalText(line) && line.body.trim() !== '' && canCall('references.remember');
}

async function deleteMessage(line: Line): Promise<void> {
  const { id, conversationId } = line;
  const chat = chatsById.peek(conversationId);
  const told =
    chat && agentMembers(chat).length === 0 ? '' : ' Agents that already read it are told that it was deleted.';
  const confirmed = await confirmDialog({
    title: 'Delete message?',
    body: `“${lineSummary(line, 120)}” is removed from this chat.${told}`,
    confirmLabel: 'Delete',
    danger: true,
  });
  if (confirmed) await runOrNotify(() => rpc.call('messages.delete', { id }), 'Message not deleted');
}

async function copyMessageText(text: string): Promise<void> {
  await runOrNotify(async () => {
    await writeClipboard(text);
    showToast({ title: 'Copied' }, 1500);
  }, 'Copy failed');
}

/** The same line gives the same task, however often it is asked for. */
async function taskFromMessage({ id }: Line): Promise<void> {
  await runOrNotify(async () => {
    const { tasks, failed } = await rpc.call('tasks.addLine', {
      text: '',
      clientId: `msg-${id}`,
      from: { message: id },
    });
    if (tasks.length === 0) throw new Error(failed[0] ?? 'The message has no text for a task.');
    showTasksAdded(tasks);
  }, 'Task not added');
}
