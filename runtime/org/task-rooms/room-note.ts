import { quoteHiddenText } from '../../../common/chats/line-rules.ts';
import { systemId } from '../../../common/ids.ts';
import type { LineQuote, Message, StatusLine } from '../../../common/records/message.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { isToldByCompany } from '../../sync/members/taken-tasks.ts';
import { couldSeeQuote } from '../../visibility/quoted-lines.ts';
import { ensureTaskRoom } from './task-room.ts';

/** Posts a status line about a task into its room. A line about a to-do of a quest names that to-do. */
export function taskRoomNote(
  services: Services,
  taskId: string,
  note: StatusLine | string,
  authorId = systemId,
): Message | undefined {
  const line: StatusLine = typeof note === 'string' ? { type: 'note', text: note, details: { taskId } } : note;
  const post = () => {
    if (isToldByCompany(services, taskId)) return undefined;
    const room = ensureTaskRoom(services, taskId);
    const title = room.id === taskId || line.details?.quote ? '' : cutText(services.tasks.require(taskId).title, 60);
    const text = line.text.includes(title) ? line.text : `${title} · ${line.text}`;
    return services.chats.status(room.id, { ...line, text }, { authorId, taskId });
  };
  return guarded(services.log, 'task thread event failed', post, { taskId });
}

/** Notes in the room the line that asked for the task. True when its words stand there: all in the room could see them. */
export function quoteIntoTaskRoom(services: Services, taskId: string, line: Message): boolean {
  const { conversationId, seq, authorId } = line;
  const quote: LineQuote = { conversationId, messageId: line.id, seq, authorId, at: line.createdAt };
  const allCouldSee = () => {
    const people = services.chats.members(ensureTaskRoom(services, taskId).id).filter(({ kind }) => kind === 'human');
    return couldSeeQuote(
      services,
      people.map(({ memberId }) => memberId),
      quote,
    );
  };
  const visible = guarded(services.log, 'task thread event failed', allCouldSee, { taskId }) ?? false;
  const note: StatusLine = { type: 'note', text: visible ? line.body : quoteHiddenText, details: { taskId, quote } };
  return taskRoomNote(services, taskId, note) !== undefined && visible;
}
