import type { TimeChoice } from '../../../common/tasks/line-items.ts';
import { chosenTime } from '../../../common/tasks/line-items.ts';
import { clockTime } from '../../../common/time/format-time.ts';
import { readTimes, type TimePhrase, timesNamed } from '../../../common/time/phrases/read-times.ts';
import { pageTimeZone } from '../data/calendar/calendar-window.ts';
import { pageNow } from '../foundation/minute-clock.ts';
import { relativeDay } from './task-texts.ts';

export function phraseKey({ text }: TimePhrase): string {
  return text.trim().toLowerCase();
}

/** A pick lapses when its words have left the text. */
export function standingChoice(choice: TimeChoice, phrases: readonly TimePhrase[]): TimeChoice {
  const stands = phrases.some((phrase) => phraseKey(phrase) === choice.picked);
  return stands ? choice : { ...choice, picked: undefined };
}

export function withDropped({ dropped = [] }: TimeChoice, phrase: TimePhrase): TimeChoice {
  return { dropped: [...dropped, phraseKey(phrase)] };
}

/** The times of a text, and the one that the runtime will use. */
export function timesToChoose(text: string, choice: TimeChoice, daysCount = choice.to === 'me') {
  const times = readTimes(text, pageNow(), pageTimeZone.value, daysCount);
  const phrases = timesNamed(times);
  return { phrases, chosen: chosenTime(times, standingChoice(choice, phrases)) };
}

export function phraseText({ at, allDay }: TimePhrase): string {
  const zone = pageTimeZone.value;
  return relativeDay(at, pageNow(), zone) + (allDay ? '' : ` ${clockTime(at, zone)}`);
}
