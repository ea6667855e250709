import { successorOf } from '../../../../common/org/stand-ins.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { Schedule } from '../../../../common/records/schedule.ts';
import { listText, presentTexts } from '../../../../common/text/present-texts.ts';
import { scheduleState } from '../../conversation/schedules/schedule-lists.ts';

const mostNamed = 8;

/** What becomes of what an agent has planned, once it is archived. Nothing when it has planned nothing. */
export function archivingText(agent: Agent, planned: readonly Schedule[], team: readonly Agent[]): string | undefined {
  const coming = planned.filter((schedule) => schedule.ownerId === agent.id && scheduleState(schedule) !== 'ended');
  const [notes, lines] = (['reminder', 'message'] as const).map((of) => coming.filter(({ kind }) => kind === of));
  const successor = successorOf(
    team.filter(({ ofCompany }) => !ofCompany),
    agent,
  );
  const taken = successor
    ? `${successor.name} takes over its tasks, with its routines and reminders:`
    : 'Nobody can take over its routines and reminders, so they rest until you restore it:';
  const texts = [
    notes?.length ? `${taken} ${named(notes)}.` : '',
    lines?.length ? `Until you restore it, it does not send: ${named(lines)}.` : '',
  ];
  return presentTexts(texts).join(' ') || undefined;
}

function named(schedules: readonly Schedule[]): string {
  const more = schedules.length - mostNamed;
  const names = schedules.slice(0, mostNamed).map(({ title }) => `“${title}”`);
  return listText([...names, ...(more > 0 ? [`${more} more`] : [])]);
}
