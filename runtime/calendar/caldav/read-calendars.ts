import { inTurns, type Turns } from '../../../machine/in-turns.ts';
import type { ProviderEntry, ReadWindow } from '../calendar-provider.ts';
import { RuleBudget } from '../ics/ics-limits.ts';
import { earliest, type OccurrenceWindow, occurrencesOf } from '../ics/ics-occurrences.ts';
import type { DavAccount } from './dav-account.ts';
import { davError, davUrl } from './dav-client.ts';
import { eventsRequest } from './dav-requests.ts';
import { pathOf } from './discover-caldav.ts';
import { readMultistatus } from './multistatus.ts';
import { xmlText } from './xml.ts';

/** An object of a calendar that touches the window. */
interface DavObject {
  path: string;
  etag?: string;
  text: string;
}

/** Longer paths and versions are no server's own. */
const maxName = 2000;

/** The entries of all the account's calendars. One that lies in two of them counts once. */
export async function readCalendars(account: DavAccount, window: ReadWindow, zone: string): Promise<ProviderEntry[]> {
  const entries = new Map<string, ProviderEntry>();
  const { calendars, address: self } = account.state;
  const reading = { ...window, zone, self, budget: new RuleBudget() };
  let missing = 0;
  for (const calendar of calendars) {
    const objects = await readObjects(account, calendar, window);
    if (objects) await inTurns(addEntries(entries, objects, reading));
    else missing++;
  }
  // A server that knows none of them any more has moved or is set up anew: that deletes nothing here.
  if (missing === calendars.length) throw davError(404, 'The calendar');
  return earliest([...entries.values()]);
}

function* addEntries(
  entries: Map<string, ProviderEntry>,
  objects: readonly DavObject[],
  window: OccurrenceWindow,
): Turns<void> {
  for (const { path, etag, text } of objects) {
    const { occurrences } = yield* occurrencesOf(text, window);
    for (const entry of occurrences) {
      if (!entries.has(entry.externalId)) entries.set(entry.externalId, davEntry(entry, path, etag));
    }
  }
}

/** Nothing when the calendar is gone. */
async function readObjects(account: DavAccount, calendar: string, { from, to }: ReadWindow) {
  const answer = await account.send('REPORT', calendar, { depth: '1', body: eventsRequest(from, to) });
  if (answer.status === 404 || answer.status === 410) return undefined;
  if (answer.status !== 207) throw davError(answer.status, 'The calendar');
  return (await readMultistatus(answer.text)).flatMap(({ href, status = 200, prop }): DavObject[] => {
    // What the server failed to give is not gone.
    if (status >= 500) throw davError(status, 'The calendar');
    const url = davUrl(href, answer.url);
    const text = xmlText(prop, 'calendar-data');
    if (!url || url.href.length > maxName || !text || status >= 300) return [];
    return [{ path: pathOf(url), etag: xmlText(prop, 'getetag')?.slice(0, maxName), text }];
  });
}

/** Changing an entry takes the path of its object. */
export function davEntry(entry: ProviderEntry, path: string, etag: string | undefined): ProviderEntry {
  return { ...entry, ...(etag && { etag }), meeting: { ...entry.meeting, ref: path } };
}
