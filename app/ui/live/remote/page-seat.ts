import { attempt } from '../../../../common/attempt.ts';
import { randomSymbols } from '../../../../common/ids.ts';
import type { AgentBrowserState } from '../../../../common/records/live-view.ts';

const key = 'ot.browserSeat';

/** Tells this page from the person's others, also after a reload: clicks and keys of one alone reach a browser. */
export const pageSeat = attempt(() => sessionStorage.getItem(key)) || randomSymbols();
attempt(() => sessionStorage.setItem(key, pageSeat));

/** The person holds the browser from this page. A PC of an older version does not say who does. */
export function isHeldHere(takeover: AgentBrowserState['takeover']): boolean {
  return takeover !== undefined && (!takeover.by || takeover.by.window === pageSeat);
}
