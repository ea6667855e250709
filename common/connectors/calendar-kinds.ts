/** The links that a calendar makes for online meetings. */
export type MeetingKind = 'meet' | 'teams';

interface CalendarKindFacts {
  /** How the person connects one. Those that a sign-in connects have a consent page, and an app that it names. */
  by: 'link' | 'password' | 'sign-in';
  /** In the list of the connected calendars. */
  shownAs: string;
  /** What failed, in texts: "Outlook answered with HTTP 500." */
  name: string;
  /** Whose sign-in expired. */
  account: string;
  /** The kind of join link that it makes for online meetings. */
  online: MeetingKind | null;
  /** Said before the person removes one. */
  afterRemoval: string;
}

/** The kinds of connected calendars. How each is read and written, its `CalendarProvider` knows. */
export const calendarKinds = {
  ics: {
    by: 'link',
    shownAs: 'Link (ICS)',
    name: 'The calendar link',
    account: 'The calendar',
    online: null,
    afterRemoval: 'The calendar itself stays as it is.',
  },
  caldav: {
    by: 'password',
    shownAs: 'CalDAV',
    name: 'The calendar server',
    account: 'The calendar',
    online: null,
    afterRemoval: 'Nothing is deleted in the CalDAV account.',
  },
  google: {
    by: 'sign-in',
    shownAs: 'Google',
    name: 'Google Calendar',
    account: 'Google',
    online: 'meet',
    afterRemoval: 'Nothing is deleted in Google.',
  },
  microsoft: {
    by: 'sign-in',
    shownAs: 'Outlook / Microsoft 365',
    name: 'Outlook',
    account: 'Microsoft',
    online: 'teams',
    afterRemoval: 'Nothing is deleted in Outlook.',
  },
} as const satisfies Record<string, CalendarKindFacts>;

export type CalendarKind = keyof typeof calendarKinds;

const unknown: CalendarKindFacts = {
  by: 'link',
  shownAs: 'Calendar',
  name: 'The calendar',
  account: 'The calendar',
  online: null,
  afterRemoval: '',
};

/** For a calendar that is stored: a later version may have connected it, of a kind that this one does not know. */
export function calendarKindFacts(kind: CalendarKind): CalendarKindFacts {
  return Object.hasOwn(calendarKinds, kind) ? calendarKinds[kind] : unknown;
}

/** Those that the person connects by signing in in their browser. */
export type SignInKind = {
  [Kind in CalendarKind]: (typeof calendarKinds)[Kind]['by'] extends 'sign-in' ? Kind : never;
}[CalendarKind];

export function isSignInKind(kind: CalendarKind): kind is SignInKind {
  return calendarKindFacts(kind).by === 'sign-in';
}

export const signInKinds = (Object.keys(calendarKinds) as CalendarKind[]).filter(isSignInKind);
