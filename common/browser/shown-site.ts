import { OstrelError } from '../errors.ts';
import { urlHost } from '../web-hosts.ts';

/**
 * The host on which somebody sees and uses a page, "www." aside. The owner goes anywhere, and has none; it is empty for
 * whoever was shown no page so far.
 */
export type ShownSite = string | undefined;

export const elsewhereText = "Another site is open here now. It isn't shared with you.";

export function isOnSite(url: string, site: ShownSite): boolean {
  return site === undefined || (site !== '' && urlHost(url) === site);
}

export function requireOnSite(url: string, site: ShownSite): void {
  if (!isOnSite(url, site)) throw new OstrelError('forbidden', site ? onlySiteText(site) : elsewhereText);
}

export function onlySiteText(site: string): string {
  return `Only ${site} is shared with you. To see more, ask for it to be shared.`;
}
