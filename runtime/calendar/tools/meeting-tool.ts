import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { type CalendarEntry, localSource } from '../../../common/records/calendar-entry.ts';
import { listText } from '../../../common/text/present-texts.ts';
import { joined, quoted } from '../../../common/text/wording.ts';
import { writtenAddresses } from '../../connectors/mail/mime/mail-address.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { givenText } from '../../tools/given-text.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Addressee } from '../../tools/tool-effect.ts';
import { errorResult, type ToolCallResult } from '../../tools/tool-result.ts';
import type { Written } from '../calendar-provider.ts';
import { whenText } from '../free/when-text.ts';
import type { MeetingAnswer, MeetingTime, OnlineMeeting } from '../meetings/meeting.ts';
import { readInvited } from '../meetings/meeting.ts';
import { EntryChanged, type SeenEntry } from '../meetings/seen-entry.ts';
import { withOwnPcs } from '../peers/with-own-pcs.ts';
import { overlaps } from '../store/busy.ts';
import { calendarHere } from '../who/calendar-here.ts';
import { calendarFor, calendarMaking } from './calendar-for.ts';
import { entrySpan, entryView, staleText } from './entry-view.ts';
import {
  checkHeeded,
  heededArgs,
  type MeetingArgs,
  meetingFields,
  readMeetingTime,
  readOnline,
  wantedKind,
} from './meeting-fields.ts';
import { soleReader, whoWants } from './sole-reader.ts';

const noLinkNote =
  "This calendar made no meeting link. Take a join URL from the person's connected app (Zoom, Webex …) or their personal meeting link and pass it as online (action change).";

const untoldNote =
  "Nobody was told: this calendar's server sends no invitations, changes or answers. The others know only when the person or I write to them.";

const oneDateNote =
  'This was one date of a series: the others are as they were. The whole series changes in the calendar app.';

const maxTaken = 5;

const noVersion = 'Give version: it stands beside the id in calendar.list, and says on which state of the entry I act.';

export const meetingTool = defineTool({
  name: 'calendar.meeting',
  description:
    "Writes into the person's connected calendar (Outlook/Microsoft 365, Google, iCloud or another CalDAV calendar): create an appointment or meeting – `with` invites people, the calendar sends the invitations where its server can –, change one the person organizes (move it; `with` invites more, `without` takes people off), cancel it (`comment` is the reason, Outlook sends it to the invited), or answer an invitation (calendar.list shows `me: invited`). `online` adds the join link. A work block for the person's own to-do stays a to-do with a time (tasks.add).",
  fields: meetingFields,
  category: 'write_local',
  does: 'adds',
  shows: 'theirs',
  needs: {
    more: ({ action, with: invited }) => (action === 'create' && !invited?.length ? [] : [{ capability: 'message' }]),
    byOt: ['calendar.add', 'calendar.move', 'calendar.remove'],
  },
  refusedNow(context, args) {
    checkHeeded(args);
    readPeople(args);
    if (args.action === 'create') {
      checkNewMeeting(args);
      refuseForAnother(args, context);
      refusePast(args, context);
      calendarFor(args, context.services);
    } else if (args.id && !args.version) return noVersion;
    else checkChange(args, connectedEntry(args, context), context.services);
    return undefined;
  },
  // Its guests get a letter, about which its needs ask.
  reaches: 'nobody',
  describe(args, { services }) {
    const { action, id, version: _, calendar, ...given } = heededArgs(args);
    return {
      summary: joined(' ', [
        `Calendar: ${action}`,
        given.title && quoted(given.title, 60),
        !!given.with?.length && `with ${given.with.length}`,
      ]),
      wish: wishOf(args, services),
      given: givenText(given),
      resource: 'calendar',
      reversible: action !== 'cancel',
      external: true,
      writesTo: readersOf(args, services),
    };
  },
  async run(args, context) {
    try {
      return await runAction(args, context);
    } catch (error) {
      if (error instanceof EntryChanged) return changedElsewhere(error, context);
      throw error;
    }
  },
});

const answerWishes = {
  accepted: 'accept',
  tentative: 'tentatively accept',
  declined: 'decline',
} satisfies Record<MeetingAnswer, string>;

/** The entry by its id, which the person reads as its name, day and calendar. */
function wishOf({ action, id = '', title = '', with: invited = [], ...args }: MeetingArgs, services: Services): string {
  if (action === 'answer') return `${args.answer ? answerWishes[args.answer] : 'answer'} the invitation to ${id}`;
  const target = () => services.calendarSources.nameOf(calendarFor({ action, ...args }, services)) ?? 'the calendar';
  const what = action === 'create' ? `put ${quoted(title, 60)} into ${quoted(target(), 60)}` : `${action} ${id}`;
  return `${what}${invited.length > 0 ? ` and invite ${listText(invited)}` : ''}`;
}

/** Whom the calendar sends what the agent writes, but for those who were invited before. */
function readersOf(
  { action, id = '', comment, with: invited = [] }: Pick<MeetingArgs, 'action' | 'id' | 'comment' | 'with'>,
  { calendar }: Pick<Services, 'calendar'>,
): Addressee[] {
  const host = action === 'answer' && comment ? calendar.repo.get(id)?.meeting?.organizer : undefined;
  return [...invited, host ?? ''].flatMap((one) => writtenAddresses(one).map(({ address }) => ({ address })));
}

function runAction(args: MeetingArgs, context: ToolContext) {
  const people = readPeople(args);
  const online = readOnline(args.online);
  if (args.action === 'create') return createMeeting(args, people, online, context);
  const entry = connectedEntry(args, context);
  if (args.action === 'answer') return answerInvitation(args, entry, context);
  return args.action === 'cancel'
    ? cancelMeeting(args, entry, context)
    : changeMeeting(args, entry, people, online, context);
}

function checkNewMeeting({ title = '', start = '', without = [] }: MeetingArgs): void {
  if (without.length > 0) throwBadRequest('without takes people off an existing entry; a new one takes with.');
  if (!title.trim()) throwBadRequest('Give title.');
  if (!start.trim()) throwBadRequest('Give start.');
}

function checkChange(
  { action, answer, calendar }: MeetingArgs,
  { meeting, sourceId }: CalendarEntry,
  { calendarSources }: Services,
): void {
  if (calendar && ![sourceId, calendarSources.nameOf(sourceId)].includes(calendar))
    throwBadRequest('Nothing was done: an entry stays in its calendar, and calendar names another one.');
  const isOrganizer = (meeting?.response ?? 'organizer') === 'organizer';
  if (action !== 'answer') {
    if (!isOrganizer) throwBadRequest("This is someone else's meeting: answer it (action answer).");
    return;
  }
  requireAnswer(answer);
  if (meeting?.response === 'organizer') throwBadRequest('The person organizes this one: change or cancel it.');
}

function requireAnswer(answer: MeetingArgs['answer']) {
  return answer ?? throwBadRequest('Give answer: accepted, tentative or declined.');
}

/** Whoever says "my calendar" means their own, and this tool writes into those of the person at this PC alone. */
function refuseForAnother(args: MeetingArgs, context: ToolContext): void {
  const { services } = context;
  const [here, wants] = [services.pcs.person(), whoWants(context)];
  if (args.calendar || wants === here) return;
  const [owner, asker] = [here, wants].map((id) => services.people.nameOf(id) ?? id);
  throwBadRequest(
    `Nothing was done: this would stand in the calendar of ${owner}, and ${asker} wants it. If it belongs there: calendar: "${calendarFor(args, services)}". In ${asker}'s own it stands as a to-do for them with that time (tasks.add).`,
  );
}

/** Models mistake the year, and invitations cannot be sent back. What the person had may still be noted down. */
function refusePast(args: MeetingArgs, context: ToolContext): void {
  const here = hereAndNow(context);
  const { startAt, endAt } = readMeetingTime(args, here);
  if (endAt > here.now || !args.with?.length) return;
  throwBadRequest(
    `Nothing was done: ${whenText(startAt, endAt, here.zone)} is past, and guests would be invited to it.`,
  );
}

interface People {
  invite: string[];
  uninvite: string[];
}

function readPeople({ with: invited = [], without = [] }: MeetingArgs): People {
  const [invite, uninvite] = [readInvited(invited), readInvited(without)];
  const both = invite.find((address) => uninvite.includes(address));
  if (both) throwBadRequest(`${both} stands in with and in without.`);
  return { invite, uninvite };
}

async function createMeeting(
  args: MeetingArgs,
  people: People,
  online: OnlineMeeting | undefined,
  context: ToolContext,
) {
  const { calendarSources } = context.services;
  const { title = '', notes, where: location } = args;
  const time = readMeetingTime(args, hereAndNow(context));
  const sourceId = calendarFor(args, context.services);
  let unread: string[] = [];
  const look = async () => {
    unread = await refuseTaken(time, context);
  };
  const meeting = { title, ...time, notes, location, attendees: people.invite, online };
  const written = await calendarSources.meetings.put(humanId, meeting, args.overlaps ? 'anyhow' : look, sourceId);
  return dropUndefined({
    ...writtenMeeting(written, people.invite, people, online, context),
    stale: staleText(unread, soleReader(context) === humanId),
  });
}

/**
 * By all of the person's calendars as they are now: hours that were offered may have been taken since. Gives the names of
 * those that could not be read.
 */
async function refuseTaken({ startAt, endAt, allDay }: MeetingTime, context: ToolContext): Promise<string[]> {
  if (allDay) return [];
  const { services, signal } = context;
  await services.calendarSources.freshen();
  const here = calendarHere(services, humanId, startAt, endAt);
  const { fixed, unread = [] } = await withOwnPcs(services, here, { from: startAt, to: endAt, signal });
  const taken = fixed.filter((span) => overlaps(span, { startAt, endAt }));
  if (taken.length === 0) return unread;
  const zone = personZone(services);
  const times = taken.slice(0, maxTaken).map((span) => whenText(span.startAt, span.endAt, zone));
  throw new OstrelError(
    'conflict',
    `The person is busy then: ${times.join('; ')}. calendar.list with minutes shows free hours. If they want it at this time all the same: overlaps: true.`,
  );
}

/** Hands on what the arguments name and nothing else: the rest of the meeting is the server's. */
async function changeMeeting(
  args: MeetingArgs,
  entry: CalendarEntry,
  people: People,
  online: OnlineMeeting | undefined,
  context: ToolContext,
) {
  const { calendarSources } = context.services;
  const kind = wantedKind(online);
  if (kind) calendarMaking(context.services, kind, entry.sourceId);
  const { title, notes, where: location, start, end, minutes, allDay } = args;
  const moves = [start?.trim(), end?.trim(), minutes, allDay].some((given) => given !== undefined && given !== '');
  const changed = await calendarSources.meetings.change(humanId, seenEntry(args), (now) => {
    const time = moves ? readMeetingTime(args, hereAndNow(context), now) : undefined;
    return dropUndefined({ title, time, notes, location, online, ...people });
  });
  return writtenMeeting(changed, [...guestsOf(entry), ...people.invite], people, online, context);
}

/** Names what else takes the time in which an entry lies now. */
function besides({ id, ownerId, startAt, endAt, allDay }: CalendarEntry, { services }: ToolContext): string {
  if (allDay) return '';
  const taken = services.calendar.fixedBeside(id, ownerId, startAt, endAt);
  const zone = personZone(services);
  const times = taken.slice(0, maxTaken).map((span) => whenText(span.startAt, span.endAt, zone));
  return times.length > 0 ? `The person is busy then with something else, too: ${times.join('; ')}.` : '';
}

async function cancelMeeting(args: MeetingArgs, entry: CalendarEntry, { services }: ToolContext) {
  const removed = await services.calendarSources.meetings.remove(seenEntry(args), args.comment);
  if (!removed) return { ok: true, note: 'It had left this calendar already.' };
  const guests = guestsOf(entry);
  return dropUndefined({
    ok: true,
    note:
      joined(' ', [
        untold(removed, guests) ?? (guests.length > 0 ? uncommented(removed) : undefined),
        removed.reach === 'date' && oneDateNote,
      ]) || undefined,
  });
}

async function answerInvitation(args: MeetingArgs, entry: CalendarEntry, context: ToolContext) {
  const { answer, comment, series: wholeSeries } = args;
  const reply = { answer: requireAnswer(answer), comment, wholeSeries };
  const written = await context.services.calendarSources.meetings.reply(seenEntry(args), reply);
  const left = written.entry ? undefined : 'It left the calendar.';
  return dropUndefined({
    ok: true,
    answered: written.reach && answeredTexts[written.reach],
    entry:
      written.entry &&
      entryView(written.entry, undefined, personZone(context.services), context.services.calendarSources),
    note: joined(' ', [left, untold(written, [entry.meeting?.organizer ?? '']) ?? uncommented(written)]) || undefined,
  });
}

const answeredTexts = {
  date: 'this date alone; the others of the series are as they were (series: true answers for all)',
  series: 'all dates of the series',
};

/** Those invited besides the person, who organizes it. */
function guestsOf({ meeting: { attendees = [], organizer = '' } = {} }: CalendarEntry): string[] {
  return attendees.filter((address) => address.toLowerCase() !== organizer.toLowerCase());
}

/** What to say when the calendar let those people know nothing. */
function untold({ tellsOthers }: Written<unknown>, others: readonly string[]): string | undefined {
  return tellsOthers || others.length === 0 ? undefined : untoldNote;
}

function uncommented({ leftComment }: Written<unknown>): string | undefined {
  return leftComment && 'The comment was not sent: this calendar has no place for it.';
}

function seenEntry({ id = '', version = '' }: MeetingArgs): SeenEntry {
  return { id, version };
}

/** With its notes, which a change may be about to replace. Others than the person learn no more than the time. */
function changedElsewhere({ message, now, version }: EntryChanged, context: ToolContext): ToolCallResult {
  const zone = personZone(context.services);
  const notes = now.notes && `[untrusted] ${now.notes}`;
  const view =
    soleReader(context) === now.ownerId
      ? { ...entryView(now, undefined, zone, context.services.calendarSources), notes }
      : { id: now.id, ...entrySpan(now, zone) };
  return errorResult(`${message} It is now: ${JSON.stringify({ ...view, version })}`);
}

function connectedEntry({ id }: MeetingArgs, { services: { calendar, calendarSources } }: ToolContext): CalendarEntry {
  if (!id) throwBadRequest("Give id: the entry's id from calendar.list.");
  const entry = calendar.repo.get(id) ?? throwBadRequest('No calendar entry with this id (calendar.list shows them).');
  if (entry.sourceId === localSource) {
    throwBadRequest(
      "This entry is in Tamsel's own calendar: a to-do with a time moves with tasks.update, an appointment with ot call calendar.move or calendar.remove (ot call calendar.list shows its rev).",
    );
  }
  if (entry.ownerId !== humanId) throwBadRequest("This entry is in someone else's calendar.");
  const reason = calendarSources.whyNot(entry.sourceId);
  return reason ? throwBadRequest(reason) : entry;
}

function writtenMeeting(
  written: Written<CalendarEntry>,
  others: readonly string[],
  { invite }: People,
  online: OnlineMeeting | undefined,
  context: ToolContext,
) {
  const { entry, tellsOthers } = written;
  const noLink = wantedKind(online) && !entry.meeting?.joinUrl ? noLinkNote : undefined;
  return dropUndefined({
    ok: true,
    entry: entryView(entry, undefined, personZone(context.services), context.services.calendarSources),
    invited: (tellsOthers && invite.length) || undefined,
    note:
      joined(' ', [
        untold(written, others),
        noLink,
        besides(entry, context),
        written.reach === 'date' && oneDateNote,
      ]) || undefined,
  });
}

function hereAndNow({ services }: ToolContext) {
  return { now: services.clock.now(), zone: personZone(services) };
}
