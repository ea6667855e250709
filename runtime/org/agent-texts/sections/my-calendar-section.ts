import { type Schedule, scheduleText } from '../../../../common/records/schedule.ts';
import { describeSchedule } from '../../../../common/schedules/schedule-for-agents.ts';
import { isOnceSpec } from '../../../../common/schedules/schedule-spec.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { joined, section } from '../../../../common/text/wording.ts';
import { dayAndTime } from '../../../../common/time/format-time.ts';
import type { Services } from '../../../services.ts';
import { nextCheckIn } from '../../../turns/check-ins/check-in-wake.ts';
import type { TurnReader } from '../../../turns/reader/turn-reader.ts';
import { lookUp } from '../look-up.ts';

interface Entry {
  at: number;
  text: string;
}

const maxLines = 5;
const checkInText =
  'my check-in: the last resort after a turn of mine ended without <idle/> or with work open and nothing else brings me back (a turn that ends with <idle/> and nothing open ends it)';

/** What will bring the agent back, and what will be posted in its name. */
export function myCalendarSection(services: Services, reader: TurnReader, zone: string): string {
  const lines = [checkInEntries, scheduleEntries]
    .flatMap((entriesOf) => lookUp(services, () => entriesOf(services, reader)) ?? [])
    .sort((a, b) => a.at - b.at)
    .map(({ at, text }) => `- ${dayAndTime(at, zone, services.clock.now())} · ${text}`);
  if (lines.length > maxLines) {
    const left = lines.splice(maxLines - 1);
    lines.push(`- (+${left.length} more – tasks.remind list)`);
  }
  return section('## My calendar', lines);
}

function checkInEntries(services: Services, { agentId }: TurnReader): Entry[] {
  const wake = nextCheckIn(services, agentId);
  return wake ? [{ at: wake.dueAt, text: checkInText }] : [];
}

function scheduleEntries({ scheduler }: Services, reader: TurnReader): Entry[] {
  return reader
    .schedules(scheduler.list({ ownerId: reader.agentId, active: true }))
    .flatMap((schedule) => (schedule.nextAt === undefined ? [] : { at: schedule.nextAt, text: entryText(schedule) }));
}

function entryText(schedule: Schedule): string {
  const { id, kind, conversationId, spec, taskId } = schedule;
  const what = kind === 'reminder' ? 'my note' : `my post in ${conversationId ?? 'a chat'}`;
  const head = joined(' ', [what, id, !isOnceSpec(spec) && `(${describeSchedule(spec)})`, taskId && `about ${taskId}`]);
  return `${head}: ${brief(scheduleText(schedule), 100)}`;
}
