interface CalendarKindFacts {
  /** How the person connects one. Those that a sign-in connects have a consent page, and an app that it names. */
  by: 'link' | 'password' | 'sign-in';
  /** In the list of the connected calendars. */
  shownAs: string;
  /** What failed, in texts: "Outlook answered with HTTP 500." */
  name: string;
  /** Whose sign-in expired. */
  account: string;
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
    afterRemoval: 'The calendar itself stays as it is.',
  },
  caldav: {
    by: 'password',
    shownAs: 'CalDAV',
    name: 'The calendar server',
    account: 'The calendar',
    afterRemoval: 'Nothing is deleted in the CalDAV account.',
  },
  google: {
    by: 'sign-in',
    shownAs: 'Google',
    name: 'Google Calendar',
    account: 'Google',
    afterRemoval: 'Nothing is deleted in Google.',
  },
  microsoft: {
    by: 'sign-in',
    shownAs: 'Outlook / Microsoft 365',
    name: 'Outlook',
    account: 'Microsoft',
    afterRemoval: 'Nothing is deleted in Outlook.',
  },
} as const satisfies Record<string, CalendarKindFacts>;

export type CalendarKind = keyof typeof calendarKinds;

/** Those that the person connects by signing in in their browser. */
export type SignInKind = {
  [Kind in CalendarKind]: (typeof calendarKinds)[Kind]['by'] extends 'sign-in' ? Kind : never;
}[CalendarKind];

export function isSignInKind(kind: CalendarKind): kind is SignInKind {
  return calendarKinds[kind].by === 'sign-in';
}

export const signInKinds = (Object.keys(calendarKinds) as CalendarKind[]).filter(isSignInKind);
