import { holdsOthersWords } from '../../../../../common/dictation/others-words.ts';
import { newId } from '../../../../../common/ids.ts';
import { showToast, toastError } from '../../../controls/notices/toasts.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { draftOf, flushDraft, updateDraft } from '../../../data/drafts/drafts.ts';
import { isStored } from '../../../data/files/held-recording.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { showTasksAdded } from '../../../tasks/task-added-toast.ts';

/** The chats whose text is becoming a task right now. */
const adding = new Set<string>();

/** What a text becomes, by the command. Work without a `to` goes to the team, or to whom the person talks with. */
const made = {
  task: { to: undefined, joinsTaskOfRoom: true },
  todo: { to: 'me', joinsTaskOfRoom: false },
} as const satisfies Record<string, { to: 'me' | undefined; joinsTaskOfRoom: boolean }>;

/** The draft's text goes once it is made. */
export async function taskFromComposer(
  chat: Chat,
  text: string,
  as: keyof typeof made = 'task',
  typed = draftOf(chat.id).text,
): Promise<void> {
  if (adding.has(chat.id)) return;
  adding.add(chat.id);
  const { to, joinsTaskOfRoom } = made[as];
  const quest = chat.task && joinsTaskOfRoom ? chat.id : undefined;
  const { replyTo, attachments, pasted, secrets } = draftOf(chat.id);
  const files = attachments.filter(isStored);
  try {
    if (secrets.length > 0)
      throw new Error('A task takes no secrets. Send them in a message first, or remove them here.');
    const { tasks, failed, why } = await rpc.call('tasks.addLine', {
      text,
      clientId: newId('up'),
      attachments: files.map(({ fileId, name }) => ({ fileId, name })),
      from: replyTo ? { message: replyTo } : { chat: chat.id },
      quest,
      pasted: holdsOthersWords(text, pasted) || undefined,
      to,
    });
    if (tasks.length === 0) throw new Error('Nothing in this text could be made a task.');
    showTasksAdded(tasks, quest ? 'Part' : 'Task');
    if (draftOf(chat.id).text === typed) {
      const left = draftOf(chat.id).attachments.filter((one) => !files.includes(one));
      updateDraft(chat.id, { text: failed.join('\n'), attachments: left, replyTo: undefined });
      // At once, or another device would offer the same text again.
      flushDraft(chat.id);
    }
    if (failed.length > 0) showToast({ title: 'Task could not be created', body: why, tone: 'error' });
  } catch (error) {
    toastError(error, 'Task could not be created');
  } finally {
    adding.delete(chat.id);
  }
}
