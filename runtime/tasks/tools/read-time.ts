import { throwBadRequest } from '../../../common/errors.ts';
import { quoted } from '../../../common/text/wording.ts';
import { readTimes } from '../../../common/time/phrases/read-times.ts';
import { personZone } from '../../storage/person-zone.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { todoTime } from '../schedules/timer-todos.ts';
import { timeDescription } from './task-arguments.ts';

interface TaskTime {
  at: number;
  /** It names a day and no clock time. */
  dayOnly: boolean;
}

/** Null clears the time. */
export function readTime({ services }: ToolContext, field: string, given?: string): TaskTime | null | undefined {
  if (given === undefined) return undefined;
  const text = given.trim();
  if (!text) return null;
  const [now, zone] = [services.clock.now(), personZone(services)];
  const at =
    todoTime(text, now, zone) ?? throwBadRequest(`I cannot read ${field} ${quoted(text, 80)}: ${timeDescription}`);
  const { sure } = readTimes(text, now, zone, true);
  return { at, dayOnly: sure?.allDay === true && sure.at === at };
}

export function refuseQuestTime(): never {
  throwBadRequest('A quest is a goal and holds no time; I put the time on the to-do it belongs to.');
}

export function refuseDayLength(): never {
  throwBadRequest('A day without a clock has no length; I give a length with a clock time.');
}
