import type { HostAdapter } from '../../../common/desktop/host-adapter.ts';
import { errorData, throwUnavailable } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { asObject, asText, trimmed } from '../../../common/json.ts';
import { GLOBAL_SPACE } from '../../../common/records/side-tabs.ts';
import { firstChars } from '../../../common/text/cut-text.ts';

const noPane = "The PC's browser pane is not available – it lives in Tamsel's window on the PC.";

/** Opens a page in the owner's own pane. Gives its tab, when the window names it. */
export async function openSidePage(host: HostAdapter, url: string): Promise<string> {
  if (!host.sideBrowser) throwUnavailable(noPane);
  const place = { newTab: true, show: true, space: GLOBAL_SPACE, agent: { id: humanId, name: 'You' } };
  const answer = await host.sideBrowser({ action: 'open', url, ...place }).catch((error: unknown) => {
    if (errorData(error).code === 'unavailable') throwUnavailable(noPane);
    throw error;
  });
  const { ok, error, tab } = asObject(answer);
  // A page that asks something as it loads is open all the same.
  if (ok !== true && !tab) throwUnavailable(firstChars(trimmed(error), 400) || noPane);
  return asText(tab);
}
