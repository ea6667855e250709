import { agentIdsOf } from '../../../../common/chats/members.ts';
import { humanId } from '../../../../common/ids.ts';
import type { Message } from '../../../../common/records/message.ts';
import { agentOwnerOf } from '../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import type { WorkTest } from '../../../models/home/home-chats.ts';
import type { Services } from '../../../services.ts';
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
export function chatBlocks(
  services: Services,
  span: Span,
  isLeftOut: WorkTest,
): { blocks: string[]; leftOut: string[]; lineCount: number } {
  const chats = activeChats(services, span, isLeftOut).sort(
    (a, b) => Number(b.withPerson) - Number(a.withPerson) || b.lastAt - a.lastAt,
  );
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

function activeChats(services: Services, span: Span, isLeftOut: WorkTest): ActiveChat[] {
  const zone = personZone(services);
  const isTold = ({ authorId, authorKind }: Message) =>
    authorKind !== 'agent' || !isLeftOut({ assigneeKind: 'agent', assigneeId: authorId });
  const lines = linesIn(services.db, span).filter(isTold);
  const isHome = (chatId: string) => {
    const task = services.tasks.repo.get(chatId);
    const agents = agentIdsOf(services.chats.members(chatId));
    return task ? isLeftOut(task) : agents.every((id) => isLeftOut({ assigneeKind: 'agent', assigneeId: id }));
  };
  const readable = [...new Set(lines.map((line) => line.conversationId))].filter(
    (id) => isReadableChat(services.db, id) && !isHome(id),
  );
  return readable.map((chatId) => {
    const own = lines.filter((line) => line.conversationId === chatId);
    return {
      heading: headingOf(services, chatId),
      lines: own.map((line) => lineText(services, line, zone)),
      withPerson: own.some(({ authorId }) => authorId === humanId),
      lastAt: own.at(-1)?.createdAt ?? 0,
    };
  });
}

function lineText(
  services: Services,
  { authorId, authorKind, body, meta, silent, createdAt }: Message,
  zone: string,
): string {
  const call = ['speech', 'call', 'callId'].some((key) => key in meta) ? ' (call)' : '';
  const max = authorKind === 'human' ? limits.personLine : silent ? limits.quietLine : limits.agentLine;
  const text = excerpt(services, body.replace(/```.*?(```|$)/gs, ' [block] '), max);
  return `${pictureTime(createdAt, zone)} ${pictureName(services, authorId)}${call}: ${text}`;
}

function headingOf(services: Services, chatId: string): string {
  const task = services.tasks.repo.get(chatId);
  if (task) {
    const owner = agentOwnerOf(task);
    return `Task "${excerpt(services, task.title, 90)}"${owner ? ` (owner ${pictureName(services, owner)})` : ''}`;
  }
  const { title, titleNamed } = services.chats.require(chatId);
  if (titleNamed && title.trim()) return `Chat "${excerpt(services, title, 90)}"`;
  const members = services.chats.members(chatId).slice(0, 6);
  return `Chat of ${members.map(({ memberId }) => pictureName(services, memberId)).join(', ')}`;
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
