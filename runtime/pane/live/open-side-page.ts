import { randomUUID } from 'node:crypto';
import { errorText, throwUnavailable } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { asObject, asText, trimmed } from '../../../common/json.ts';
import { GLOBAL_SPACE } from '../../../common/records/side-tabs.ts';
import { cleanAddress } from '../../../common/redaction/clean-address.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { isWebTab } from '../shared-form.ts';

const noPane = "The PC's browser pane is not available – it lives in Tamsel's window on the PC.";
/** More than these the window doesn't open either. */
const mostInSpace = 30;

interface Place {
  space?: string;
  by?: { id: string; name: string };
}

/**
 * Opens a page in a pane of this PC's window, the owner's own by default. Gives its tab, when the window names it. While the
 * window's websites aren't running, the address is kept among its tabs, which open with them.
 */
export async function openSidePage(
  { host, sideTabs, log }: Pick<Services, 'host' | 'sideTabs' | 'log'>,
  url: string,
  { space = GLOBAL_SPACE, by = { id: humanId, name: 'You' } }: Place = {},
): Promise<string> {
  if (!host.sideBrowser) throwUnavailable(noPane);
  const place = { newTab: true, show: true, space, agent: by };
  const answer = await host
    .sideBrowser({ action: 'open', url, ...place })
    .catch((error: unknown) => ({ error: errorText(error) }));
  const { ok, error, tab } = asObject(answer);
  // A page that asks something as it loads is open all the same.
  if (ok === true || tab) return asText(tab);
  const reason = firstChars(trimmed(error), 400) || noPane;
  const address = cleanAddress(url);
  const websites = (sideTabs.layout()?.[space]?.tabs ?? []).filter(isWebTab);
  if (!address || websites.length >= mostInSpace) throwUnavailable(reason);
  log.info('a page waits for the websites of the window', { reason });
  // It may have opened after all, when the answer was late.
  const known = websites.find((website) => website.url === address);
  const id = known?.id ?? `web-${randomUUID()}`;
  sideTabs.putTab(space, known ?? { id, url: address, ...(by.id !== humanId && { by: { ...by } }) });
  return id;
}
