import { textWithoutBlocks } from '../../../../common/blocks/message/message-blocks.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { Task } from '../../../../common/records/task.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { quoted } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import type { Shown, TurnReader } from '../../../turns/reader/turn-reader.ts';
import { isClosingLine } from '../../delivery/closing-line.ts';
import { lookUp } from '../look-up.ts';
import { isNewsFor, readSeqOf } from '../unread.ts';
import type { TaskWords } from './task-words.ts';

const linesRead = 50;
const maxLines = 8;
const [maxChars, maxClosingChars] = [300, 2000];

/** What others wrote in these tasks' rooms since the agent last read or wrote there. */
export function threadLines(
  services: Services,
  tasks: readonly Pick<Task, 'id' | 'title'>[],
  reader: TurnReader,
  wording: TaskWords,
): string[] {
  const lines = tasks
    .flatMap((room) =>
      (lookUp(services, () => newsIn(services, room.id, reader)) ?? []).map((line) => ({ line, room })),
    )
    .sort((a, b) => a.line.createdAt - b.line.createdAt)
    .map(({ line, room }) => {
      const { id, title } = tasks.find((task) => task.id === line.taskId) ?? room;
      const length = isClosingLine(services, line) ? maxClosingChars : maxChars;
      const words = brief(textWithoutBlocks(line.body) || line.body, length);
      const said = `${wording.nameOf(line.authorId)} on ${quoted(title, 60)} (${id}): ${words}`;
      return `  - ${wording.time(line.createdAt)} · ${said}`;
    });
  return lines.length > maxLines ? [`  (+${lines.length - maxLines} earlier)`, ...lines.slice(-maxLines)] : lines;
}

function newsIn(services: Services, roomId: string, reader: TurnReader): Shown<Message>[] {
  const { agentId } = reader;
  const lines = reader.linesOfRoom(services.chats.messages(roomId, { limit: linesRead }));
  // A change of a task is noted there in the agent's name, and says nothing of what it has read.
  const ownLast = lines.findLast(({ authorId, kind }) => authorId === agentId && kind !== 'status')?.seq ?? 0;
  const seen = Math.max(ownLast, readSeqOf(services, agentId, roomId));
  // The turn that finished a task may still be writing when whoever gave it reads of that.
  const isNews = (line: Message) =>
    isNewsFor(agentId, line) ||
    (line.state === 'streaming' && line.authorId !== agentId && isClosingLine(services, line));
  return lines.filter((line) => line.seq > seen && isNews(line));
}
