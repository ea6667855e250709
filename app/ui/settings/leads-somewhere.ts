import { canCall } from '../foundation/link/session.ts';
import { parseRoute } from '../foundation/routes/route.ts';
import { allowedPages } from './settings-pages.ts';

/** What notices send people to a page for that others see too. */
const deeds: Record<string, Parameters<typeof canCall>[0]> = { devices: 'remote.decide' };

/** Whether the person can do here what a notice sends them to that place for. If not, its words would lead nowhere. */
export function leadsSomewhere(route: string | undefined): boolean {
  const place = route ? parseRoute(route) : undefined;
  if (place?.view !== 'settings' || !place.section) return true;
  const deed = deeds[place.section];
  return allowedPages().some(({ id }) => id === place.section) && (!deed || canCall(deed));
}
