import { holdsOthersWords } from '../../../../../common/dictation/others-words.ts';
import { newId } from '../../../../../common/ids.ts';
import { showToast, toastError } from '../../../controls/notices/toasts.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { draftOf, flushDraft, updateDraft } from '../../../data/drafts/drafts.ts';
import { isStored } from '../../../data/files/held-recording.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { showTaskAdded } from '../../../tasks/task-added-toast.ts';

/** The chats whose text is becoming a task right now. */
const adding = new Set<string>();

/** In a task's room a task becomes a part of that task; a to-do never does. The draft's text goes once it is made. */
export async function taskFromComposer(
  chat: Chat,
  text: string,
  as: 'task' | 'todo' = 'task',
  typed = draftOf(chat.id).text,
): Promise<void> {
  if (adding.has(chat.id)) return;
  adding.add(chat.id);
  const quest = chat.task && as === 'task' ? chat.id : undefined;
  const { replyTo, attachments, pasted } = draftOf(chat.id);
  const files = attachments.filter(isStored);
  try {
    const { tasks, failed } = await rpc.call('tasks.addLine', {
      text,
      clientId: newId('up'),
      attachments: files.map(({ fileId, name }) => ({ fileId, name })),
      from: replyTo ? { message: replyTo } : { chat: chat.id },
      quest,
      pasted: holdsOthersWords(text, pasted) || undefined,
      // A to-do is the person's own: a task would go to the team, or to whom they talk with.
      to: as === 'todo' ? 'me' : undefined,
    });
    const [task] = tasks;
    if (!task) throw new Error('Nothing in this text could be made a task.');
    showTaskAdded(task, quest ? 'Part' : 'Task');
    if (draftOf(chat.id).text === typed) {
      const left = draftOf(chat.id).attachments.filter((one) => !files.includes(one));
      updateDraft(chat.id, { text: failed.join('\n'), attachments: left, replyTo: undefined });
      // At once, or another device would offer the same text again.
      flushDraft(chat.id);
    }
    if (failed.length > 0) showToast({ title: 'Task could not be created', body: failed.join(' · '), tone: 'error' });
  } catch (error) {
    toastError(error, 'Task could not be created');
  } finally {
    adding.delete(chat.id);
  }
}
