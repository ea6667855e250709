import { domainAllowed, tryParseUrl } from '../../../common/web-hosts.ts';
import type { MeetingChange, OnlineMeeting } from '../meetings/meeting.ts';

/** Whose links lead into online meetings, and how the paths of such links begin. */
const meetingSites: { hosts: string[]; path?: string; withSubdomains?: true }[] = [
  { hosts: ['teams.microsoft.com'], path: '/l/meetup-join' },
  { hosts: ['teams.live.com', 'meet.google.com', 'whereby.com', 'meet.jit.si'] },
  { hosts: ['zoom.us'], path: '/j/', withSubdomains: true },
  { hosts: ['webex.com'], withSubdomains: true },
];

/** How far a text is searched for a link. */
const maxSearched = 50_000;

export function isMeetingLink(address: string): boolean {
  const url = tryParseUrl(address);
  if (url?.protocol !== 'https:' || url.username || url.password) return false;
  return meetingSites.some(
    ({ hosts, path = '/', withSubdomains }) =>
      url.pathname.startsWith(path) &&
      (withSubdomains ? domainAllowed(hosts, url.hostname) : hosts.includes(url.hostname)),
  );
}

/** The first link into an online meeting. */
export function findMeetingLink(text: string | undefined): string | undefined {
  for (const [found] of (text ?? '').slice(0, maxSearched).matchAll(/https:\/\/[^\s<>"'\])]+/gi)) {
    let end = found.length;
    while ('.,;:!?'.includes(found.charAt(end - 1))) end--;
    const link = found.slice(0, end);
    if (isMeetingLink(link)) return link;
  }
  return undefined;
}

/** A join link that was made elsewhere; a kind of meeting is for the calendar to make. */
export function joinLinkOf(online: OnlineMeeting | undefined): string | undefined {
  return online && /^https:\/\//i.test(online) ? online : undefined;
}

/** Puts a join link that was made elsewhere into the meeting's place, instead of the one that stands there. */
export function placeOnlineLink<Meeting extends { location?: string; online?: OnlineMeeting }>(
  meeting: Meeting,
): Meeting {
  const link = joinLinkOf(meeting.online);
  return link ? { ...meeting, location: withLink(meeting.location, link) } : meeting;
}

/** The new place of a meeting that a change gives one; its join link goes along. Nothing when the place stays. */
export function changedPlace({ location, online }: MeetingChange, oldPlace: string | undefined): string | undefined {
  const link = joinLinkOf(online);
  if (link) return withLink(location ?? oldPlace, link);
  const oldLink = online || findMeetingLink(location) ? undefined : findMeetingLink(oldPlace);
  return location !== undefined && oldLink ? withLink(location, oldLink) : location;
}

function withLink(place: string | undefined, link: string): string {
  const old = findMeetingLink(place);
  if (place && old) return place.replace(old, () => link);
  return place ? `${place} · ${link}` : link;
}
