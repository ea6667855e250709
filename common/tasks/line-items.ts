import { once } from '../once.ts';
import { isDayOnly, type Timed } from '../time/day-start.ts';
import { minuteMs } from '../time/durations.ts';
import { timeOrDayTime } from '../time/format-time.ts';
import { findEarlyReminder } from '../time/phrases/early-reminder.ts';
import { readTimes, type TimePhrase, type TimesRead, timesNamed } from '../time/phrases/read-times.ts';
import { removeTimePhrase } from '../time/phrases/remove-time-phrase.ts';
import type { Stretch } from '../time/phrases/token-groups.ts';

export interface LineItem extends Timed {
  title: string;
  /** The whole line, when this was only a part of what it asked for. */
  notes?: string;
}

/** What the person said about the time besides typing it. */
export interface TimeChoice {
  /** The text of the phrase they chose, and those of the phrases they turned off. */
  picked?: string;
  dropped?: readonly string[];
  /** The start of the calendar slot they clicked. */
  slotAt?: number;
  /** They keep the line, so nobody else will give it its day. */
  to?: 'me';
}

export const slotMinutes = 30;

const weekdayAlone = /^(?!today)\p{L}+(?:day|tag|woch)$/iu;

/**
 * One item for each typed line, one more for a reminder that it asks for, and one for what somebody else is to find out. At
 * most one time phrase of the whole text gives its line a time.
 */
export function lineItems(...typed: Parameters<typeof itemsByLine>): LineItem[] {
  return itemsByLine(...typed).flatMap(({ items }) => items);
}

/** The same, with each line as it was typed. */
export function itemsByLine(
  text: string,
  now: number,
  zone: string | undefined,
  choice: TimeChoice = {},
): { line: string; items: LineItem[] }[] {
  const phrase = chosenTime(readTimes(text, now, zone, choice.to === 'me'), choice);
  return [...text.matchAll(/[^\n]+/g)]
    .filter(([line]) => line.trim())
    .map(({ 0: line, index }) => {
      const isOwn = phrase && phrase.start >= index && phrase.end <= index + line.length;
      const own = isOwn ? inLine(phrase, index) : undefined;
      const time = timeOf(own, zone, choice);
      // Without a time the whole line goes to the team.
      const order = time.at === undefined ? undefined : findSecondOrder(line);
      if (!order || (own && own.end > order.start)) return { line, items: timedItems(line, own, time, now, zone) };
      const matter = timedItems(line.slice(0, order.start), own, time, now, zone);
      return { line, items: [...matter, { title: order.text, notes: line.trim() }] };
    });
}

function timedItems(
  line: string,
  own: TimePhrase | undefined,
  time: Timed,
  now: number,
  zone: string | undefined,
): LineItem[] {
  const early = time.at === undefined || own?.allDay ? undefined : findEarlyReminder(line);
  // "Book the 9:15 train" keeps its words, also when their time was picked, and so does "Taco Tuesday".
  const isNamed =
    own?.allDay && weekdayAlone.test(own.text) && !/\s(?:on|by|am|bis)\s+$/i.test(line.slice(0, own.start));
  const read = [...(own && !own.doubtful && !isNamed ? own.places : []), ...(early?.minutes ? [early] : [])];
  const title = (read.length > 0 && removeTimePhrase(line, ...read)) || line.trim();
  const item = { title, ...time };
  const remindAt = (time.at ?? 0) - (early?.minutes ?? 0) * minuteMs;
  if (time.at === undefined || !early?.minutes || remindAt <= now) return [item];
  return [item, { title: `${title} · ${timeOrDayTime(time.at, zone, remindAt)}`, at: remindAt }];
}

function timeOf(phrase: TimePhrase | undefined, zone: string | undefined, { slotAt }: TimeChoice): Timed {
  if (slotAt !== undefined) return { at: slotAt, minutes: slotMinutes };
  if (!phrase) return {};
  // Midnight without a length would read as the whole day.
  const { at, minutes } = phrase;
  return !phrase.allDay && isDayOnly(phrase, zone) ? { at, minutes: slotMinutes } : { at, minutes };
}

function inLine(phrase: TimePhrase, lineStart: number): TimePhrase {
  const moved = ({ start, end }: Stretch) => ({ start: start - lineStart, end: end - lineStart });
  return { ...phrase, ...moved(phrase), places: phrase.places.map(moved) };
}

/**
 * The time that a text's line gets: the one that the person picked, else the sure one. An offered one needs their word, or that
 * of the team, to which a line without a time goes.
 */
export function chosenTime(times: TimesRead, { picked, dropped = [] }: TimeChoice): TimePhrase | undefined {
  const is = (phrase: TimePhrase, text: string) => phrase.text.trim().toLowerCase() === text.trim().toLowerCase();
  if (picked !== undefined) return timesNamed(times).find((phrase) => is(phrase, picked));
  const { sure } = times;
  return sure && !dropped.some((text) => is(sure, text)) ? sure : undefined;
}

/** What a line asks for besides the matter that gets its time: "…, and find her number in my mail". */
interface SecondOrder {
  /** Where the words that join it to the rest begin. */
  start: number;
  text: string;
}

const raw = String.raw;

// Only what finds something out: "remind me at 9 to call Ada and pay her" is all the person's own, and so is "go home, find my
// keys and lock the door", which names no place that an agent could look into. "Tell me if Ann is late" can't be found out.
const patterns = once(() => {
  const place = raw`(?:(?:e-?)?mails?|inbox|files|notes|contacts|calendar|chats?|web|internet)`;
  const searching = raw`(?:find|look\s+for|search|dig\s+(?:up|out))(?=[^\n]*\s(?:in|on|from)\s+(?:my|our|the)\s+${place}(?![\p{L}]))`;
  const asking = raw`(?:find\s+out|look\s+up|(?:get|give|send|show|tell)\s+me(?!\s+(?:if|when|whether|once)\s))`;
  const german = raw`(?:suche?|finde|schaue?|gucke?|sieh|(?:gib|sage?|schicke?|zeige?|hole?)\s+mir(?!,?\s+(?:wenn|falls|ob|sobald|bescheid)(?![\p{L}])))`;
  const polite = raw`(?:(?:please|also|then|bitte|auch|dann)\s+)*`;
  const order = (verb: string) => raw`${polite}(?<order>${verb}(?![\p{L}]).+)`;
  return [
    new RegExp(raw`(?:\s*[,;.]\s*(?:and\s+)?|\s+and\s+)${order(searching)}`, 'iu'),
    new RegExp(raw`\s*[,;.]\s*(?:and\s+)?${order(asking)}`, 'iu'),
    // "Suche" is a noun there.
    new RegExp(raw`(?:\s*[,;.]\s*(?:und\s+)?|\s+und\s+)${order(german)}`, 'u'),
  ];
});

function findSecondOrder(line: string): SecondOrder | undefined {
  const found = patterns().flatMap((pattern) => {
    const match = pattern.exec(line);
    return match?.groups?.order && match.index > 0 ? { start: match.index, text: match.groups.order.trim() } : [];
  });
  return found.sort((a, b) => a.start - b.start)[0];
}
