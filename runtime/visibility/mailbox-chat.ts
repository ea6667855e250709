// What comes by mail may have an agent ask the owner something. It asks in a chat of the mailbox, and whatever is said there
// goes on with the mail's work: nobody has to guess which question a "Yes" answers.
import type { Services } from '../services.ts';
import { TasksRepo } from '../tasks/store/tasks-repo.ts';
import { behindTask } from './behind-task.ts';
import { isMailSender } from './colleague-ids.ts';

/** The mailboxes with whose matter a chat goes on: also the room of a task that came by mail. */
export function mailboxesOfChat({ chats, db }: Pick<Services, 'chats' | 'db'>, chatId: string): string[] {
  const own = chats.get(chatId)?.settings.mailboxes;
  if (own) return own.map(({ id }) => id);
  const task = new TasksRepo(db).get(chatId);
  return task ? behindTask(task).filter(isMailSender) : [];
}
