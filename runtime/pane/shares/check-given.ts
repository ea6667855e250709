import { OstrelError } from '../../../common/errors.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { remoteTabId } from '../../../common/records/side-tabs.ts';
import { pathPanels } from '../shared-form.ts';

/** A colleague's PC puts only its own tabs and new pages into another pane, and takes only its own away. */
export function checkGiven(method: string, params: JsonObject, caller: string): void {
  const isOwn = (id: string) =>
    [remoteTabId(caller, ''), ...pathPanels.map((panel) => `${panel}@${caller}:`)].some((start) =>
      id.startsWith(start),
    );
  const { id, panel, device } = asObject(params.entry);
  const isPage = panel === undefined && !asText(id).startsWith('web-');
  const isTheirs = ['remote', ...pathPanels].includes(asText(panel)) && device === caller && isOwn(asText(id));
  const isAllowed = method === 'pane.put' ? isPage || isTheirs : method !== 'pane.remove' || isOwn(asText(params.id));
  if (isAllowed) return;
  throw new OstrelError('forbidden', "A tab of another PC or an agent's browser is not that PC's to give.");
}
