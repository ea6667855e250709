import { originScheduleId } from '../../../common/origin.ts';
import type { Run } from '../../../common/records/run.ts';
import { isOnceSpec } from '../../../common/schedules/schedule-spec.ts';
import { broughtNews } from '../../org/delivery/brakes/turn-news.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { whoHearsOfWork } from '../../visibility/who-hears-of-work.ts';

const maxLooks = 20;
const runsLookedAt = 100;

/**
 * "Tell me when the parcel has come": an agent looks, and sets itself the next note. Gives what it reads in place of one more
 * after many that found nothing. The person hears of it too.
 */
export function askedToLookOn({ services, agent, runId, conversationId }: ToolContext): string | undefined {
  const run = services.runs.get(runId);
  if (!run || !isLook(services, run)) return undefined;
  const turns = services.runs
    .listTopLevel(agent.id, runsLookedAt)
    .filter((turn) => turn.conversationId === run.conversationId && turn.taskId === run.taskId);
  const looks = turns.findIndex((turn) => !isLook(services, turn) || broughtNews(services, turn.id));
  if ((looks < 0 ? turns.length : looks) < maxLooks) return undefined;
  const hearers = whoHearsOfWork(services, colleaguesBehind(services, run.id), run);
  const notice = {
    kind: 'blocker',
    title: `Should ${agent.name} go on looking?`,
    body: `It has looked ${maxLooks} times, and nothing came of it. It goes on once you write to it.`,
    tag: `looks:${agent.id}`,
    conversationId,
  } as const;
  for (const person of hearers) services.notifications.notify({ person }, notice);
  const names = hearers.map((id) => memberDisplayName(services, id)).join(' and ');
  return `No note was set: I have looked ${maxLooks} times in a row, and nothing came of it. I tell ${names} so in the chat now and ask whether I should go on. Once they have answered I can set notes again.`;
}

/** A turn that a single note of the agent began. */
function isLook({ scheduler }: ToolContext['services'], { origin }: Run): boolean {
  const id = originScheduleId(origin);
  const spec = id ? scheduler.get(id)?.spec : undefined;
  return spec !== undefined && isOnceSpec(spec);
}
