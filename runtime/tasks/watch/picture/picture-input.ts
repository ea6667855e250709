import { toJson } from '../../../../common/columns.ts';
import type { Task } from '../../../../common/records/task.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { hourMs } from '../../../../common/time/durations.ts';
import { boundAsWork } from '../../../models/helper-calls/bound-words.ts';
import { homeWork, type WorkTest } from '../../../models/home/home-chats.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { isClosedHere } from '../../../sync/members/companys-part.ts';
import { chatBlocks } from './chat-blocks.ts';
import { pictureLimits, takeWhileFits } from './picture-limits.ts';
import { firstStreamingAfter, openAsks, type Span, tasksChangedIn, visibleTeam } from './picture-store.ts';
import { excerpt, personName, pictureName, pictureTime } from './picture-words.ts';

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
    `Now: ${pictureTime(now, personZone(services))}. The person: ${personName(services)}.`,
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
