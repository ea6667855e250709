import type { Chat } from '../../../data/chats/chat-store.ts';
import { draftOf, updateDraft } from '../../../data/drafts/drafts.ts';
import { feedbackAvailable } from '../../../feedback/feedback-receiver.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { sendComposer } from './send-composer.ts';

const slashCommands = [
  { name: 'task', hint: 'Create a task', needs: 'tasks.addLine' },
  { name: 'model', hint: 'Choose model', needs: 'chats.update' },
  { name: 'important', hint: 'Mark as important', needs: 'messages.send' },
  { name: 'silent', hint: 'Send without notifying', needs: 'messages.send' },
  { name: 'todo', hint: 'Add to your tasks', needs: 'tasks.addLine' },
  { name: 'feedback', hint: 'Report a bug or idea', needs: 'feedback.status' },
] as const;

export interface SlashCommand {
  name: (typeof slashCommands)[number]['name'];
  arg: string;
}

export function availableCommands() {
  return slashCommands.filter(({ name, needs }) => canCall(needs) && (name !== 'feedback' || feedbackAvailable()));
}

/** Nothing for a text that only looks like a command: that is sent as a line. */
export function parseSlash(text: string): SlashCommand | undefined {
  const [, typed, arg = ''] = /^\/([a-z]+)(?:\s+(.*))?$/s.exec(text.trim()) ?? [];
  const command = availableCommands().find(({ name }) => name === typed);
  return command && { name: command.name, arg };
}

/** A command that was not carried out keeps its text in the field. */
export async function runSlashCommand(
  { name, arg }: SlashCommand,
  chat: Chat,
  openModelMenu: () => void,
): Promise<void> {
  if (name === 'task' || name === 'todo') {
    if (arg) await (await import('./task-from-composer.ts')).taskFromComposer(chat, arg, name);
  } else if (name === 'model') {
    updateDraft(chat.id, { text: '' });
    openModelMenu();
  } else if (name === 'feedback') {
    const sent = draftOf(chat.id).text;
    if (!arg) await (await import('../../../feedback/form/open-feedback.ts')).openFeedbackForm();
    else if (!(await sendFeedback(arg, chat.id))) return;
    // Sending takes its time, and the person may have typed on.
    const { text } = draftOf(chat.id);
    if (text.startsWith(sent)) updateDraft(chat.id, { text: text.slice(sent.length).trimStart() });
  } else if (arg) void sendComposer(chat, { body: arg, as: name });
  else updateDraft(chat.id, { text: '', level: name });
}

async function sendFeedback(text: string, chatId: string): Promise<boolean> {
  return (await import('../../../feedback/sending/send-from-chat.ts')).sendFeedbackFromChat(text, chatId);
}
