import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import { SharedWork } from '../../../common/shared-work.ts';
import { HttpFailure } from '../../net/outgoing/http-json.ts';
import type { Services } from '../../services.ts';
import type { BlocksApi } from './google-block-writer.ts';

interface Parts {
  sources: {
    get(id: string): CalendarSource | undefined;
    patch(id: string, fields: { writeCalendarId: string }): void;
  };
  zone(): string;
}

const calendarName = 'Tamsel';
const maxKnown = 10;
/** A listing that finds nothing, and tells whether the calendar is there. */
const emptyDay = { timeMin: '2000-01-01T00:00:00Z', timeMax: '2000-01-02T00:00:00Z' };

/**
 * The calendar for blocks in a Google account. Its id is a setting, which all PCs share: with one for each PC, or one more
 * each time the account is connected, the person would see every entry several times.
 */
export class BlocksCalendar {
  /** A read and a live copy may both find that there is no calendar yet. */
  readonly #finding = new SharedWork<string>();

  constructor(
    private readonly services: Pick<Services, 'settings'>,
    private readonly parts: Parts,
  ) {}

  /** `gone` is one that the person has deleted. */
  async idFor(sourceId: string, api: BlocksApi, gone?: string): Promise<string> {
    const { sources } = this.parts;
    const stored = sources.get(sourceId)?.writeCalendarId;
    if (stored && stored !== gone) {
      this.#remember(stored);
      return stored;
    }
    return this.#finding.run(sourceId, async () => {
      const writeCalendarId =
        (await this.#known(api, gone)) ?? (await api.createCalendar(calendarName, this.parts.zone()));
      this.#remember(writeCalendarId);
      sources.patch(sourceId, { writeCalendarId });
      return writeCalendarId;
    });
  }

  async #known(api: BlocksApi, gone: string | undefined): Promise<string | undefined> {
    for (const id of this.#ids()) {
      if (id !== gone && (await isThere(api, id))) return id;
    }
    return undefined;
  }

  #remember(id: string): void {
    const ids = this.#ids();
    if (ids.includes(id)) return;
    this.services.settings.update({ calendar: { googleBlocks: [...ids, id].slice(-maxKnown) } });
  }

  #ids(): string[] {
    return this.services.settings.get().calendar?.googleBlocks ?? [];
  }
}

/** It may be one of another account. */
async function isThere(api: BlocksApi, calendarId: string): Promise<boolean> {
  try {
    await api.listEvents(calendarId, emptyDay);
    return true;
  } catch (error) {
    if (error instanceof HttpFailure && [403, 404, 410].includes(error.status)) return false;
    throw error;
  }
}
