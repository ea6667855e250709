import { agentIdsOf } from '../../../../common/chats/members.ts';
import { toJson } from '../../../../common/columns.ts';
import { humanId } from '../../../../common/ids.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { Task } from '../../../../common/records/task.ts';
import { agentOwnerOf } from '../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { hourMs } from '../../../../common/time/durations.ts';
import { boundAsWork } from '../../../models/helper-calls/bound-words.ts';
import { homeWork, type WorkTest } from '../../../models/home/home-chats.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { isClosedHere } from '../../../sync/members/companys-part.ts';
import { pictureLimits as limits, pictureLimits, splitBudget, takeWhileFits } from './picture-limits.ts';
import {
  firstStreamingAfter,
  isReadableChat,
  linesIn,
  openAsks,
  type Span,
  tasksChangedIn,
  visibleTeam,
} from './picture-store.ts';
import { excerpt, ownerName, pictureName, pictureTime } from './picture-words.ts';

const headingRoom = 130;
const maxChats = Math.floor(limits.lines / limits.chatLeast);

interface PictureInput {
  text: string;
  newLines: number;
  taskChanges: number;
  chats: number;
}

/** Agents at home are named with their roles, and nothing more is told of them, unless the whole company works at home. */
function workLeftOut(services: Services): WorkTest {
  const isHome = homeWork(services);
  const isAllHome =
    boundAsWork(services).nearby &&
    services.agents.list().every(({ id }) => isHome({ assigneeKind: 'agent', assigneeId: id }));
  return isAllHome ? () => false : isHome;
}

/** Ends before a line that is still being written, so that the next picture reads it whole. */
export function readableSpan({ db }: Services, since: number, now: number): Span {
  const streaming = firstStreamingAfter(db, Math.max(since, now - hourMs));
  return { since, through: streaming === undefined ? now : streaming - 1 };
}

/** Nothing when nothing has happened in the span. */
export function gatherPictureInput(
  services: Services,
  span: Span,
  now: number,
  previous?: string,
): PictureInput | undefined {
  const isLeftOut = workLeftOut(services);
  const { blocks, leftOut, lineCount } = chatBlocks(services, span, isLeftOut);
  const shown = tasksChangedIn(services.db, span).filter((task) => !isLeftOut(task));
  const changed = shown.map((task) => `- ${changeLine(services, task, span)}`);
  const changes = takeWhileFits(changed, pictureLimits.changes);
  if (blocks.length === 0 && changes.length === 0) return undefined;

  const asks = openAsks(services.db)
    .filter((task) => !isClosedHere(services, task.id) && !isLeftOut(task))
    .map((task) => {
      const how = task.assigneeKind === 'human' ? 'waits on' : 'with';
      return `- ${titleOf(services, task)} – ${how} ${ownerOf(services, task)}`;
    });
  const team = visibleTeam(services.db).map(
    ({ name, role }) => `- ${name}${role.trim() && ` – ${excerpt(services, role, 70)}`}`,
  );
  const sections = [
    `Now: ${pictureTime(now, personZone(services))}. The person: ${ownerName(services)}.`,
    ['## Team', ...takeWhileFits(team, pictureLimits.team)].join('\n'),
    `## My previous picture\n${previous ?? '(none yet)'}`,
    `## Task changes since then\n${changes.join('\n') || '(none)'}`,
    `## The person's open asks and what waits on them\n${takeWhileFits(asks, pictureLimits.asks).join('\n') || '(none)'}`,
    `## New lines since then\n${blocks.join('\n\n') || '(none)'}`,
  ];
  if (leftOut.length > 0) sections.push(`Also active, lines left out for space: ${cutText(leftOut.join('; '), 600)}`);
  const text = services.secrets.redact(sections.join('\n\n'));
  return { text, newLines: lineCount, taskChanges: changes.length, chats: blocks.length };
}

function changeLine(services: Services, task: Task, { since, through }: Span): string {
  const { completedAt, status, result, waitingOn } = task;
  const work = `${titleOf(services, task)} – ${ownerOf(services, task)}`;
  if (completedAt !== undefined && completedAt > since && completedAt <= through) {
    return `${status}: ${work}${result ? `: ${excerpt(services, toJson(result), 140)}` : ''}`;
  }
  if (status === 'waiting')
    return `waiting: ${work}${waitingOn ? ` (on ${excerpt(services, toJson(waitingOn), 80)})` : ''}`;
  return `new: ${work} (from ${pictureName(services, task.createdBy)})`;
}

function titleOf(services: Services, { title }: Task): string {
  return `"${excerpt(services, title, 110)}"`;
}

function ownerOf(services: Services, { assigneeKind, assigneeId }: Task): string {
  return assigneeKind === 'team' ? 'nobody yet' : pictureName(services, assigneeId);
}

interface ActiveChat {
  heading: string;
  lines: string[];
  withPerson: boolean;
  lastAt: number;
}

/** The new lines of the readable chats, one block for each; `leftOut` names the chats for which no room was left. */
function chatBlocks(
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
