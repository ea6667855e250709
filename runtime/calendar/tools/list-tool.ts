import { dropUndefined } from '../../../common/columns.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { quoted } from '../../../common/text/wording.ts';
import { longestDaysMs } from '../../../common/time/durations.ts';
import { addDays, localDate, localInstant } from '../../../common/time/local-time.ts';
import { namedDay, parseWhen } from '../../../common/time/parse-when.ts';
import { personZone } from '../../storage/person-zone.ts';
import { timeDescription } from '../../tasks/tools/task-arguments.ts';
import { displayNameOf } from '../../tools/chat-context.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { busyOfMany, freeSlotsOn, spanTexts } from '../free/free-slots.ts';
import { askOwnPcs } from '../peers/with-own-pcs.ts';
import { type CalendarTarget, calendarWho, readWhoList } from '../who/calendar-who.ts';
import { entriesElsewhere, entryView, isConnected, staleText, untrustedNote } from './entry-view.ts';
import { soleReader, whoWants } from './sole-reader.ts';

interface Window {
  from: number;
  to: number;
  zone: string;
}

const maxFreeDays = 7;
const maxGapsOfDay = 8;
const name = { type: 'string', minLength: 1, maxLength: 100 } as const;
const whoField = is.field<unknown>(
  { anyOf: [name, { type: 'array', items: name, minItems: 1, maxItems: 12 }] },
  (params, key) => params[key],
);

export const listCalendarTool = defineTool({
  name: 'calendar.list',
  description:
    "Reads the person's days: appointments from their connected calendars, to-dos with a time, and the free gaps of a given length.",
  direct: ['personal-assistant'],
  fields: {
    from: is.text().maybe().about(`Default today's start. ${timeDescription}`),
    to: is.text().maybe().about('A day without a clock time means its end; default the end of the day after from.'),
    who: whoField
      .maybe()
      .about(
        'Default whoever wants this of me. "human" (the person), a colleague\'s per_… id, "owner" (on an employee\'s PC: the CEO), a room:… id or an outside person\'s e-mail address (busy times only, when the person\'s Outlook / Microsoft 365 calendar can tell); one or a list.',
      ),
    minutes: is
      .integer(5, 720)
      .maybe()
      .about('The free gaps of this length within working hours, per day (for several people: the ones they share).'),
  },
  category: 'read',
  does: 'reads',
  shows: 'company',
  needs: {},
  describe: () => reversibleEffect('Read the calendar'),
  async run({ from, to, who, minutes }, context) {
    const { services } = context;
    const zone = personZone(services);
    const window = { ...readWindow({ from, to }, services.clock.now(), zone), zone };
    const names = readWhoList(who ?? whoWants(context));
    if (typeof names === 'string') throwBadRequest(names);
    const targets = names.map((one) => calendarWho(services, one, (id) => displayNameOf(context, id)));

    await services.calendarSources.freshen();
    const ownerId = titledOwner(targets, context);
    const hours = minutes === undefined ? { unread: [] } : await freeDays(context, targets, window, minutes);
    const plans = ownerId ? await titledEntries(context, ownerId, window) : await busyTimes(context, targets, window);
    return dropUndefined({
      tz: zone,
      from: new Date(window.from).toISOString(),
      to: new Date(window.to).toISOString(),
      stale: staleText([...plans.unread, ...hours.unread], ownerId !== undefined),
      ...plans,
      ...hours,
      unread: undefined,
    });
  },
});

function titledOwner(targets: CalendarTarget[], context: ToolContext): string | undefined {
  const [target, ...others] = targets;
  if (others.length > 0 || target?.where !== 'here') return undefined;
  return target.who === soleReader(context) ? target.ownerId : undefined;
}

async function titledEntries({ services, signal }: ToolContext, ownerId: string, { from, to }: Window) {
  const { events, tasks, tz } = services.calendar.list(ownerId, from, to);
  const taskById = new Map(tasks.map((task) => [task.id, task]));
  const answers = await askOwnPcs(services, 'list', { from, to, signal });
  const elsewhere = entriesElsewhere(answers, events, tz);
  const unread = [
    ...services.calendarSources.unread(ownerId, { from, to }),
    ...answers.flatMap(({ answer }) => answer.unread ?? []),
  ];
  return {
    unread,
    entries: [
      ...events.map((entry) => entryView(entry, taskById.get(entry.id), tz, services.calendarSources)),
      ...elsewhere,
    ],
    note: elsewhere.length > 0 || events.some(isConnected) ? untrustedNote : undefined,
  };
}

async function busyTimes({ services, signal }: ToolContext, targets: CalendarTarget[], window: Window) {
  return {
    ...(await busyOfMany(services, targets, { ...window, signal })),
    note: 'Busy times: I read titles only of the person whose calendar it is, in a turn only they read.',
  };
}

async function freeDays({ services, signal }: ToolContext, targets: CalendarTarget[], window: Window, minutes: number) {
  const { from, to, zone } = window;
  const now = services.clock.now();
  const first = localDate(from, zone);
  const dates = Array.from({ length: maxFreeDays }, (_, day) => addDays(first, day)).filter(
    (date) => localInstant(date, 0, zone) < to,
  );
  const next = addDays(first, maxFreeDays);
  // Whole days are those of each member's own clocks; "tomorrow afternoon" is the asker's.
  const hourOf = (at: number) => (at === localInstant(localDate(at, zone), 0, zone) ? undefined : at);
  const search = { minutes, zone, now, after: hourOf(from), before: hourOf(to), signal };
  const days = await Promise.all(dates.map((date) => freeSlotsOn(services, targets, { date, ...search })));
  const reasons = new Map(days.flatMap(({ unreachable }) => unreachable.map(({ name, why }) => [name, why])));
  return {
    unread: days.flatMap(({ unread }) => unread),
    free: days.map(({ free }, day) =>
      dropUndefined({
        date: dates[day],
        free: free.slice(0, maxGapsOfDay).map((gap) => spanTexts(gap, zone)),
        more:
          free.length > maxGapsOfDay
            ? `${free.length - maxGapsOfDay} more; longer minutes leave out short gaps.`
            : undefined,
      }),
    ),
    moreFree:
      localInstant(next, 0, zone) < to ? `Free gaps of ${maxFreeDays} days; from: "${next}" goes on.` : undefined,
    unreachable: reasons.size > 0 ? Array.from(reasons, ([name, why]) => `${name}: ${why}`) : undefined,
  };
}

const maxListedDays = 31;

/** The days an agent asks for; without a word from it, today and tomorrow. */
function readWindow(given: { from?: string; to?: string }, now: number, zone: string) {
  const start = given.from?.trim();
  const end = given.to?.trim();
  const from = start ? parseWhen(start, now, zone) : localInstant(localDate(now, zone), 0, zone);
  if (from === undefined) throwBadRequest(`I cannot read from ${quoted(start ?? '', 60)}.`);

  const dayAfter = (date: string, days: number) => localInstant(addDays(date, days), 0, zone);
  const lastDay = end && namedDay(end, now, zone);
  const last = lastDay ? dayAfter(lastDay, 1) : parseWhen(end, now, zone);
  const to = end ? last : dayAfter(localDate(from, zone), 2);
  if (to === undefined || to <= from) throwBadRequest('Give to as a time after from.');
  if (to - from > longestDaysMs(maxListedDays)) throwBadRequest(`Read at most ${maxListedDays} days at once.`);
  return { from, to };
}
