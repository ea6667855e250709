import { cleanAddress } from '../../../../common/redaction/clean-address.ts';

/** By tab. The PC stores an address without what could sign somebody in, and would load no more than that. */
const addresses = new Map<string, string>();

export function keepWholeAddress(tab: string, url: string): void {
  if (cleanAddress(url) !== new URL(url).href) addresses.set(tab, url);
}

/** Once, for whoever leads the tab's page there. */
export function takeWholeAddress(tab: string): string | undefined {
  const url = addresses.get(tab);
  addresses.delete(tab);
  return url;
}
