import type { NothingElse } from '../../../../common/nothing-else.ts';
import { isValidZone } from '../../../../common/time/zone.ts';
import type { MeetingChange } from '../../meetings/meeting.ts';
import { icsUnescape, parseContentLine } from '../content-line.ts';
import { utcStamp } from '../ics-time.ts';
import { changedPlace, isMeetingLink, joinLinkOf } from '../meeting-links.ts';
import type { WriteContext } from './new-ics-object.ts';
import { lineAddress, type ObjectLine, readObjectLines } from './object-lines.ts';
import { attendeeLine, icsEscape, icsTimeLines, joinIcsLines } from './write-lines.ts';

/** The server's own text with what the change names. Nothing when it holds no event. */
export function changeIcsObject(text: string, change: MeetingChange, context: WriteContext): string | undefined {
  const lines = readObjectLines(text);
  const event = lines.filter((line) => line.event === 0);
  const [first] = event;
  if (!first) return undefined;
  const { names, added } = changedProperties(event, change, context);
  const isDropped = (line: ObjectLine) =>
    line.event === 0 && (names.has(line.name) || isUninvited(line, change, context) || isOldLink(line, change));
  // Properties come before alarms, so the new ones go to the top.
  const start = lines.indexOf(first);
  const kept = lines.slice(start).filter((line) => !isDropped(line));
  return joinIcsLines([...lines.slice(0, start), ...kept].map((line) => line.text).toSpliced(start, 0, ...added));
}

function changedProperties(event: ObjectLine[], change: MeetingChange, context: WriteContext) {
  const { title, notes, time, location: _, online: __, invite: ___, uninvite: ____, ...others } = change;
  others satisfies NothingElse;
  const sequence = Number.parseInt(propertyOf(event, 'SEQUENCE') ?? '', 10) || 0;
  const names = new Set(['SEQUENCE', 'DTSTAMP']);
  const added = [`SEQUENCE:${sequence + 1}`, `DTSTAMP:${utcStamp(context.now)}`];
  const setText = (name: string, text: string | undefined) => {
    if (text === undefined) return;
    names.add(name);
    if (text) added.push(`${name}:${icsEscape(text)}`);
  };
  setText('SUMMARY', title);
  setText('DESCRIPTION', notes);
  // The same description once more, in HTML.
  if (notes !== undefined) names.add('X-ALT-DESC');
  setText('LOCATION', changedPlace(change, icsUnescape(propertyOf(event, 'LOCATION') ?? '')));
  if (time) {
    for (const name of ['DTSTART', 'DTEND', 'DURATION']) names.add(name);
    added.push(...icsTimeLines(time, context.zone, zoneOf(event)));
  }
  return { names, added: [...added, ...inviteLines(event, change, context)] };
}

/** Where the event has its clock, when that zone is known by its name. */
function zoneOf(event: ObjectLine[]): string | undefined {
  const start = event.find(({ name }) => name === 'DTSTART');
  const tzid = start && parseContentLine(start.text)?.params.get('TZID');
  return isValidZone(tzid) ? tzid : undefined;
}

/** Who is on the list already keeps their line, and so their answer. */
function inviteLines(event: ObjectLine[], { invite = [] }: MeetingChange, { self }: WriteContext): string[] {
  const listed = event.filter(({ name }) => name === 'ATTENDEE').map(lineAddress);
  const invited = self ? invite.filter((address) => address !== self && !listed.includes(address)) : [];
  const isOrganized = event.some(({ name }) => name === 'ORGANIZER');
  return [...(invited.length > 0 && !isOrganized ? [`ORGANIZER:mailto:${self}`] : []), ...invited.map(attendeeLine)];
}

function isUninvited(line: ObjectLine, { uninvite = [] }: MeetingChange, { self }: WriteContext): boolean {
  const address = uninvite.length > 0 && line.name === 'ATTENDEE' && lineAddress(line);
  return Boolean(address) && address !== self && uninvite.includes(String(address));
}

/** Beside the place, some programs keep the join link in a line of its own. */
function isOldLink({ name, text }: ObjectLine, { online }: MeetingChange): boolean {
  const mayHoldLink = name === 'URL' || name === 'X-GOOGLE-CONFERENCE' || name === 'X-MICROSOFT-SKYPETEAMSMEETINGURL';
  return mayHoldLink && Boolean(joinLinkOf(online)) && isMeetingLink(parseContentLine(text)?.value.trim() ?? '');
}

function propertyOf(event: ObjectLine[], name: string): string | undefined {
  const line = event.find((candidate) => candidate.name === name);
  return line && parseContentLine(line.text)?.value.trim();
}
