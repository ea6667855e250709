import { showToast } from '../../../controls/notices/toasts.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { workplaceOf } from '../../../data/company-pcs.ts';
import { draftOf, updateDraft } from '../../../data/drafts/drafts.ts';
import { allAgentsById } from '../../../data/organisation.ts';
import { targetAgent } from './addressees.ts';
import { scheduleMessage } from './schedule/schedule-message.ts';
import { scheduleModeOf } from './schedule/schedule-mode.ts';
import { sendComposer } from './send-composer.ts';
import type { SlashCommand } from './slash-commands.ts';

/** A command that was not carried out keeps its text in the field. `sent` is the draft's text as it was sent. */
export async function runSlashCommand(
  { name, arg }: SlashCommand,
  sent: string,
  chat: Chat,
  openModelMenu: () => void,
): Promise<void> {
  if (name === 'task' || name === 'todo') {
    const { replyTo, attachments } = draftOf(chat.id);
    // Without words it is about the quoted line, or the files.
    if (arg || replyTo || attachments.length > 0)
      await (await import('./task-from-composer.ts')).taskFromComposer(chat, arg, name, sent);
  } else if (name === 'model') {
    updateDraft(chat.id, { text: arg });
    const agent = allAgentsById.value.get(targetAgent(draftOf(chat.id), chat) ?? '');
    if (agent && workplaceOf(agent).ofCompany)
      showToast({ title: `How ${agent.name} thinks is chosen in the company, not here.` });
    else openModelMenu();
  } else if (name === 'feedback') {
    if (!arg) await (await import('../../../feedback/form/open-feedback.ts')).openFeedbackForm();
    else if (!(await sendFeedback(arg, chat.id))) return;
    // Sending takes its time, and the person may have typed on.
    const { text } = draftOf(chat.id);
    if (text.startsWith(sent)) updateDraft(chat.id, { text: text.slice(sent.length).trimStart() });
  } else if (arg && scheduleModeOf(chat.id)) {
    updateDraft(chat.id, { text: arg });
    await scheduleMessage(chat, name);
  } else if (arg) void sendComposer(chat, { body: arg, as: name });
  else updateDraft(chat.id, { text: '', level: name });
}

async function sendFeedback(text: string, chatId: string): Promise<boolean> {
  return (await import('../../../feedback/sending/send-from-chat.ts')).sendFeedbackFromChat(text, chatId);
}
