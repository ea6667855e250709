import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asObjects, asText, type JsonObject } from '../../../common/json.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import type { CalendarEntry, TimeSpan } from '../../../common/records/calendar-entry.ts';
import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import type { Services } from '../../services.ts';
import type {
  AddressBusy,
  CalendarProvider,
  HeldEntry,
  ProviderEntry,
  ReadResult,
  ReadWindow,
  Written,
} from '../calendar-provider.ts';
import type { MeetingInput } from '../meetings/meeting.ts';
import { microsoftClients } from '../sign-in/client-choice.ts';
import { LoopbackConsent } from '../sign-in/loopback-consent.ts';
import { microsoftSignIn } from '../sign-in/presets.ts';
import type { ProviderParts } from '../sources/provider-parts.ts';
import { signInExpired } from '../texts.ts';
import { GraphCalendarApi } from './graph-calendar-api.ts';
import { changedEventFields, graphEntry, graphTime, newEventFields, takesTime } from './graph-event.ts';

const maxAsked = 20;
const answerActions = { accepted: 'accept', tentative: 'tentativelyAccept', declined: 'decline' } as const;

/** The calendars of the person's Outlook and Microsoft 365 accounts. */
export class MicrosoftCalendar implements CalendarProvider {
  readonly consent: LoopbackConsent;

  constructor(
    private readonly services: Services,
    private readonly parts: ProviderParts,
  ) {
    this.consent = new LoopbackConsent(services, parts, {
      preset: microsoftSignIn(services.outside.addresses),
      clients: microsoftClients(services),
      describe: (token) => describeAccount(this.#api(async () => token)),
    });
  }

  async read(source: CalendarSource, { from, to }: ReadWindow, zone: string): Promise<ReadResult> {
    const events = await this.#apiOf(source).view(from, to);
    return { full: events.flatMap((event) => graphEntry(event, zone) ?? []) };
  }

  cannotWrite({ id }: CalendarSource): string | undefined {
    const { scopes } = this.parts.sources.state(id);
    const mayWrite =
      !Array.isArray(scopes) ||
      scopes.length === 0 ||
      scopes.some((scope) => /(^|\/)calendars\.readwrite$/i.test(asText(scope)));
    return mayWrite ? undefined : 'Outlook was connected read only. Connect it again to allow writing.';
  }

  async put(source: CalendarSource, meeting: MeetingInput): Promise<Written<ProviderEntry>> {
    const api = this.#apiOf(source);
    const { id } = await api.create(newEventFields(meeting, this.#account(source)));
    return this.#readBack(api, id);
  }

  /** Outlook promises no refusal where an event changed in the moment since, so only the fields to change are sent. */
  async hold(source: CalendarSource, entry: CalendarEntry): Promise<HeldEntry | undefined> {
    const [api, id] = [this.#apiOf(source), remoteId(entry)];
    const event = await api.get(id).catch(ifGone);
    const now = event && graphEntry(event, this.parts.zone());
    if (!now) return undefined;
    const reach = event.seriesMasterId ? 'date' : undefined;
    return {
      now,
      change: async (change) => {
        const html = change.notes !== undefined && event.isOnlineMeeting ? await api.getBody(id) : undefined;
        await api.change(id, changedEventFields(event, change, this.#account(source), html));
        return { ...(await this.#readBack(api, id)), reach };
      },
      remove: async (comment) => {
        await (comment && event.attendees?.length ? api.cancel(id, comment) : api.remove(id));
        return { entry: undefined, tellsOthers: true, reach };
      },
      reply: async ({ answer, comment, wholeSeries, ...others }) => {
        others satisfies NothingElse;
        const { seriesMasterId: seriesId } = event;
        await api.respond((wholeSeries && seriesId) || id, answerActions[answer], comment);
        const answered = seriesId && wholeSeries ? 'series' : reach;
        // What the person declined leaves their calendar.
        if (answer === 'declined') return { entry: undefined, tellsOthers: true, reach: answered };
        return { ...(await this.#readBack(api, id)), reach: answered };
      },
    };
  }

  async freeBusy(
    source: CalendarSource,
    addresses: readonly string[],
    from: number,
    to: number,
  ): Promise<AddressBusy[]> {
    const api = this.#apiOf(source);
    const answers = new Map<string, JsonObject>();
    for (let start = 0; start < addresses.length; start += maxAsked) {
      for (const item of await api.schedule(addresses.slice(start, start + maxAsked), from, to)) {
        answers.set(asText(item.scheduleId).toLowerCase(), item);
      }
    }
    return addresses.map((address) => {
      const busy = takenTimes(answers.get(address.toLowerCase()));
      if (busy) return { address, busy };
      return { address, unknown: 'Their calendar does not share free/busy with this account.' };
    });
  }

  async disconnect({ id }: CalendarSource): Promise<void> {
    this.consent.tokens.forget(id);
  }

  #api(token: (force: boolean) => Promise<string>): GraphCalendarApi {
    return new GraphCalendarApi(this.services.outside.addresses.microsoftGraph, token);
  }

  #apiOf({ id, secretId }: CalendarSource): GraphCalendarApi {
    if (!secretId) throw signInExpired('microsoft');
    return this.#api((force) => this.consent.tokens.access(id, secretId, force));
  }

  #account({ id }: CalendarSource) {
    const { meetingProvider } = this.parts.sources.state(id);
    return { zone: this.parts.zone(), meetingProvider: asText(meetingProvider) || undefined };
  }

  /** A failure here says nothing of the write before it. */
  async #readBack(api: GraphCalendarApi, id: string | undefined): Promise<Written<ProviderEntry>> {
    const event = id ? await api.get(id).catch(() => undefined) : undefined;
    const entry = event && graphEntry(event, this.parts.zone());
    if (!entry) throw new OstrelError('unknown_effect', 'Outlook did not return the entry.');
    return { entry, tellsOthers: true };
  }
}

/** The account's address, and what makes online meetings for its calendar. */
async function describeAccount(api: GraphCalendarApi): Promise<{ label?: string; state: JsonObject }> {
  const { mail, userPrincipalName } = await api.me();
  const address = (asText(mail) || asText(userPrincipalName)).trim();
  const calendar = await api.calendar().catch(() => ({}) as JsonObject);
  const allowed = Array.isArray(calendar.allowedOnlineMeetingProviders) ? calendar.allowedOnlineMeetingProviders : [];
  const providers = [
    allowed.find((name) => name === 'teamsForBusiness'),
    calendar.defaultOnlineMeetingProvider,
    ...allowed,
  ];
  const meetingProvider = providers.map(asText).find((name) => name && name !== 'unknown');
  return {
    label: address || undefined,
    state: dropUndefined({ address: address.toLowerCase() || undefined, meetingProvider }),
  };
}

/** Nothing for an answer without a list: taken for an empty one, all hours would look free. */
function takenTimes({ scheduleItems, error }: JsonObject = {}): TimeSpan[] | undefined {
  if (error || !Array.isArray(scheduleItems)) return undefined;
  return asObjects(scheduleItems).flatMap(({ status, start, end }) => {
    const [startAt, endAt] = [start, end].map((time) => graphTime(time as object));
    return takesTime[asText(status)] && startAt !== undefined && endAt !== undefined ? { startAt, endAt } : [];
  });
}

function remoteId({ externalId }: CalendarEntry): string {
  return externalId ?? throwBadRequest('That entry has no Outlook counterpart.');
}

function ifGone(error: unknown): undefined {
  if (!(error instanceof OstrelError) || error.code !== 'not_found') throw error;
}
