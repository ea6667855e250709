import type { CalendarEntry, MeetingFacts, TimeSpan } from '../../common/records/calendar-entry.ts';
import type { CalendarSource } from '../../common/records/calendar-source.ts';
import type { MeetingChange, MeetingInput, MeetingReply } from './meetings/meeting.ts';

/** One entry of a connected calendar, as its provider read it. */
export interface ProviderEntry extends TimeSpan {
  /** Unique in its source. At Google an occurrence has the id of its series, an underscore and a suffix. */
  externalId: string;
  title?: string;
  notes?: string;
  allDay?: true;
  tz?: string;
  etag?: string;
  meeting?: MeetingFacts;
}

export interface ReadWindow {
  from: number;
  to: number;
}

/** Everything in the window, or what changed since the last read. */
export type ReadResult =
  /** It replaces what was read before, so a read that is not surely whole throws. */
  (
    | { full: ProviderEntry[] }
    /** Removing a series removes its occurrences. */
    | { upserts: ProviderEntry[]; removals: string[] }
  ) & {
    /** How many repeat in a way that is not understood: their later dates are not among the entries. */
    unclear?: number;
    /** Stores what the next read goes on from. It runs once the rows have landed. */
    keep?: () => void;
  };

export type AddressBusy = { address: string; busy: TimeSpan[] } | { address: string; unknown: string };

/** What a write to a connected calendar came to: all of them give it. */
export interface Written<Entry = ProviderEntry | undefined> {
  /** As the calendar holds it afterwards; nothing when it left the person's calendar. */
  entry: Entry;
  /** The calendar's server lets the other people of the entry know. Nobody else does. */
  tellsOthers: boolean;
  /** It went without its comment, for which this calendar has no place. */
  leftComment?: true;
  /** To what of a series it was done: to one date, the others are as they were. */
  reach?: 'date' | 'series';
}

export type Answered<Entry = ProviderEntry> = Written<Entry | undefined>;

/**
 * An entry as its calendar was found to hold it. What is done with it is for this state alone: where the calendar can
 * tell that it changed since, it is a "conflict".
 */
export interface HeldEntry {
  now: ProviderEntry;
  change(change: MeetingChange): Promise<Written<ProviderEntry>>;
  remove(comment?: string): Promise<Written<undefined>>;
  reply(reply: MeetingReply): Promise<Answered>;
}

/**
 * What a kind of connected calendar can do; one without `put` is read only. A lost sign-in is a `ReconnectNeeded`,
 * any other failure an `OstrelError` or an `HttpFailure`.
 */
export interface CalendarProvider {
  read(source: CalendarSource, window: ReadWindow, zone: string): Promise<ReadResult>;
  /** Makes a new entry. */
  put?(source: CalendarSource, meeting: MeetingInput): Promise<Written<ProviderEntry>>;
  /** The only way to an entry that is there already. Nothing when it has left the person's calendar. */
  hold?(source: CalendarSource, entry: CalendarEntry): Promise<HeldEntry | undefined>;
  freeBusy?(source: CalendarSource, addresses: readonly string[], from: number, to: number): Promise<AddressBusy[]>;
  /** Why it tells nothing of its entries, though the sign-in holds: then no hour there is known to be free. */
  cannotRead?(source: CalendarSource): string | undefined;
  /** Why it takes no meetings now. */
  cannotWrite?(source: CalendarSource): string | undefined;
  /** It took them, and does again once the person has said into which of its calendars. */
  awaitsChoice?(source: CalendarSource): boolean;
  /** Forgets the tokens, and revokes the sign-in where the service can. */
  disconnect?(source: CalendarSource): Promise<void>;
}
