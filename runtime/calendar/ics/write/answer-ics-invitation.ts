import { inTurns } from '../../../../machine/in-turns.ts';
import type { ProviderEntry } from '../../calendar-provider.ts';
import type { MeetingAnswer } from '../../meetings/meeting.ts';
import { splitContentLine } from '../content-line.ts';
import { calendarOf, type IcsEvent } from '../ics-event.ts';
import { occurrenceKey, utcStamp } from '../ics-time.ts';
import type { WriteContext } from './new-ics-object.ts';
import { lineAddress, type ObjectLine, readObjectLines } from './object-lines.ts';
import { joinIcsLines, stampLike } from './write-lines.ts';

/** The organizer's object with the answer to all that it holds; nothing when the account is not invited. */
export function answerIcsInvitation(text: string, answer: MeetingAnswer, { self }: WriteContext): string | undefined {
  return joined(answeredLines(readObjectLines(text), self, answer));
}

/** The same with the answer to one date of its series alone. */
export async function answerIcsDate(
  text: string,
  date: ProviderEntry,
  answer: MeetingAnswer,
  context: WriteContext,
): Promise<string | undefined> {
  const { events } = await inTurns(calendarOf(text, context.zone));
  const lines = readObjectLines(text);
  const changed = events.find(
    ({ uid, recurrenceId }) => recurrenceId && date.externalId === `${uid}#${occurrenceKey(recurrenceId)}`,
  );
  if (changed) return joined(answeredLines(lines, context.self, answer, changed.place));
  const series = events.find(({ recurrenceId }) => !recurrenceId);
  const own = series && answeredLines(dateOfSeries(lines, series, date, context), context.self, answer);
  const end = lines.findLastIndex((line) => /^END:\s*VEVENT\s*$/i.test(line.text)) + 1;
  return own && joined(lines.toSpliced(end, 0, ...own));
}

function joined(lines: readonly ObjectLine[] | undefined): string | undefined {
  return lines && joinIcsLines(lines.map(({ text }) => text));
}

/** With `place`, in that event only. Nothing when the address is not invited there. */
function answeredLines(
  lines: readonly ObjectLine[],
  address: string | undefined,
  answer: MeetingAnswer,
  place?: number,
): ObjectLine[] | undefined {
  const isOwn = (line: ObjectLine) =>
    line.name === 'ATTENDEE' &&
    line.event !== undefined &&
    (place === undefined || line.event === place) &&
    address !== undefined &&
    lineAddress(line) === address;
  if (!lines.some(isOwn)) return undefined;
  return lines.map((line) => (isOwn(line) ? { ...line, text: withAnswer(line.text, answer) } : line));
}

function withAnswer(line: string, answer: MeetingAnswer): string {
  const { head = [], value = '' } = splitContentLine(line) ?? {};
  const partstat = `PARTSTAT=${answer.toUpperCase()}`;
  const kept = head.filter((part) => !/^RSVP=/i.test(part)).map((part) => (/^PARTSTAT=/i.test(part) ? partstat : part));
  return `${(kept.includes(partstat) ? kept : [...kept, partstat]).join(';')}:${value}`;
}

const ofSeries = new Set('RRULE RDATE EXRULE EXDATE DTSTART DTEND DURATION DTSTAMP'.split(' '));

/** The lines of an event that stands for one date of the series, with all that the series says, its alarms too. */
function dateOfSeries(
  lines: readonly ObjectLine[],
  series: IcsEvent,
  { startAt, endAt }: ProviderEntry,
  { now, zone }: WriteContext,
): ObjectLine[] {
  const first = lines.findIndex(({ event }) => event === series.place);
  const begin = lines.findLastIndex((line, at) => at < first && /^BEGIN:\s*VEVENT/i.test(line.text));
  const end = lines.findIndex((line, at) => at > first && /^END:\s*VEVENT/i.test(line.text));
  const event = lines.slice(begin, end + 1);
  const start = splitContentLine(event.find(({ name }) => name === 'DTSTART')?.text ?? '');
  const [, ...params] = start?.head ?? [];
  const timeLine = (name: string, at: number) =>
    `${[name, ...params].join(';')}:${stampLike(start?.value ?? '', at, series.start.allDay ? zone : series.start.tz)}`;
  const own = [
    timeLine('RECURRENCE-ID', startAt),
    timeLine('DTSTART', startAt),
    ...(endAt > startAt ? [timeLine('DTEND', endAt)] : []),
    `DTSTAMP:${utcStamp(now)}`,
  ].map((text) => ({ text, name: '' }));
  const kept = event.filter((line) => line.event === undefined || !ofSeries.has(line.name));
  return kept.toSpliced(1, 0, ...own);
}
