import './mail-note.css';
import { isMailSource } from '../../../../common/origin.ts';
import { listText } from '../../../../common/text/present-texts.ts';
import { Icon } from '../../controls/icon.tsx';
import type { Chat } from '../../data/chats/chat-store.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';

/** Where an agent asks about what came by mail: an answer there is no order of the person's own. */
export function MailNote({ chat }: { chat: Chat }) {
  const about = aboutMail(chat);
  return about ? (
    <p class="mail-note">
      <Icon name="envelope-simple" />
      <span>{about} What you say here goes on for whoever wrote the mail.</span>
    </p>
  ) : null;
}

function aboutMail({ id, task, settings }: Chat): string | undefined {
  const { mailboxes } = settings;
  if (mailboxes) return `About mail to ${listText(mailboxes.map(({ name }) => name))}.`;
  const behind = (task && taskRecords.get(id)?.ledger.behind) || [];
  return behind.some(isMailSource) ? 'This task came by mail.' : undefined;
}
