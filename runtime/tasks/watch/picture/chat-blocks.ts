import { humanId } from '../../../../common/ids.ts';
import type { Message } from '../../../../common/records/message.ts';
import { agentOwnerOf } from '../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../server/services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { pictureLimits as limits, splitBudget, takeWhileFits } from './picture-limits.ts';
import { isReadableChat, linesIn, type Span } from './picture-store.ts';
import { excerpt, pictureName, pictureTime } from './picture-words.ts';

interface ActiveChat {
  heading: string;
  lines: string[];
  withPerson: boolean;
  lastAt: number;
}

const headingRoom = 130;
const maxChats = Math.floor(limits.lines / limits.chatLeast);

/** The new lines of the readable chats, one block for each; `leftOut` names the chats for which no room was left. */
export function chatBlocks(s: Services, span: Span): { blocks: string[]; leftOut: string[]; lineCount: number } {
  const chats = activeChats(s, span).sort((a, b) => Number(b.withPerson) - Number(a.withPerson) || b.lastAt - a.lastAt);
  const claims = chats.slice(0, maxChats).map((chat) => ({
    chat,
    need: Math.min(chat.lines.join('\n').length + 1, chat.withPerson ? limits.personChat : limits.chat),
    weight: chat.withPerson ? 2 : 1,
  }));
  const rooms = splitBudget(claims, limits.lines - headingRoom * claims.length);
  return {
    blocks: claims.map((claim) => block(claim.chat, rooms.get(claim) ?? 0)),
    leftOut: chats.slice(maxChats).map(({ heading, lines }) => `${heading} (${lines.length})`),
    lineCount: chats.reduce((sum, { lines }) => sum + lines.length, 0),
  };
}

function activeChats(s: Services, span: Span): ActiveChat[] {
  const zone = personZone(s);
  const lines = linesIn(s.db, span);
  const readable = [...new Set(lines.map((line) => line.conversationId))].filter((id) => isReadableChat(s.db, id));
  return readable.map((chatId) => {
    const own = lines.filter((line) => line.conversationId === chatId);
    return {
      heading: headingOf(s, chatId),
      lines: own.map((line) => lineText(s, line, zone)),
      withPerson: own.some(({ authorId }) => authorId === humanId),
      lastAt: own.at(-1)?.createdAt ?? 0,
    };
  });
}

function lineText(s: Services, { authorId, authorKind, body, meta, silent, createdAt }: Message, zone: string): string {
  const call = ['speech', 'call', 'callId'].some((key) => key in meta) ? ' (call)' : '';
  const max = authorKind === 'human' ? limits.personLine : silent ? limits.quietLine : limits.agentLine;
  const text = excerpt(s, body.replace(/```.*?(```|$)/gs, ' [block] '), max);
  return `${pictureTime(createdAt, zone)} ${pictureName(s, authorId)}${call}: ${text}`;
}

function headingOf(s: Services, chatId: string): string {
  const task = s.tasks.repo.get(chatId);
  if (task) {
    const owner = agentOwnerOf(task);
    return `Task "${excerpt(s, task.title, 90)}"${owner ? ` (owner ${pictureName(s, owner)})` : ''}`;
  }
  const { title, titleNamed } = s.chats.require(chatId);
  if (titleNamed && title.trim()) return `Chat "${excerpt(s, title, 90)}"`;
  const members = s.chats.members(chatId).slice(0, 6);
  return `Chat of ${members.map(({ memberId }) => pictureName(s, memberId)).join(', ')}`;
}

function block({ heading, lines }: ActiveChat, room: number): string {
  const kept = keepNewest(lines, room);
  const dropped = lines.length - kept.length;
  return [`### ${heading}`, ...(dropped > 0 ? [`(${dropped} earlier new lines left out)`] : []), ...kept].join('\n');
}

function keepNewest(lines: string[], room: number): string[] {
  const kept = takeWhileFits(lines.toReversed(), room).reverse();
  return kept.length > 0 ? kept : lines.slice(-1).map((line) => cutText(line, Math.max(limits.quietLine, room)));
}
