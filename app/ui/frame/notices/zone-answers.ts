import { dayMs } from '../../../../common/time/durations.ts';
import { offsetAt } from '../../../../common/time/local-time.ts';

/** What this PC's person has said of its zones. The setting is that of all their PCs, which may stand in several. */
export interface ZoneAnswers {
  /** Where the PC was when its clocks last showed the time of the setting: from there, another PC has changed that. */
  agreed?: string;
  declined: string[];
}

/** Whether the person has yet to say if the setting shall follow the PC. */
export function asksAbout(pcZone: string, setting: string, { agreed, declined }: ZoneAnswers): boolean {
  return !sameClocks(pcZone, setting) && pcZone !== agreed && !declined.includes(pcZone);
}

export function afterLook(pcZone: string, setting: string, answers: ZoneAnswers): ZoneAnswers {
  return pcZone !== answers.agreed && sameClocks(pcZone, setting) ? { ...answers, agreed: pcZone } : answers;
}

/** All year round, as in Berlin and Rome. */
function sameClocks(a: string, b: string): boolean {
  const now = Date.now();
  return [now, now + 182 * dayMs].every((at) => offsetAt(at, a) === offsetAt(at, b));
}
