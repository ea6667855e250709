import { attempt } from '../../../common/attempt.ts';
import { readLiveInput } from '../../../common/browser/read-live-input.ts';
import { clamp } from '../../../common/clamp.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Result } from '../../../common/methods/methods.ts';
import { pageMoves } from '../../../common/records/live-view.ts';
import { isWebTabId } from '../../../common/records/side-tabs.ts';
import { webUrl } from '../../../common/web-address.ts';
import { openSidePage } from '../../pane/live/open-side-page.ts';
import type { SideNavigation } from '../../pane/live/side-view.ts';
import type { Services } from '../../services.ts';
import { isAddress } from './browser-here.ts';
import type { Use } from './viewer.ts';

export type SharedSideMethod = 'side.pull' | 'side.pullPart' | 'side.input' | 'side.nav';

/** What is done with the websites in this PC's window, whoever asked and from wherever. */
export const sideHere: { [Name in SharedSideMethod]: Use<Name> } = {
  'side.pull': ({ tab, after, maxBytes, waitMs, view }, { services, caller, atWindow, signal, hands }) => {
    const size = view && readSize(view);
    const viewer = { caller, view: readTab(tab), gapMs: atWindow ? 100 : 300, size, site: hands.site };
    return services.sideView.pull(viewer, { after, maxBytes, waitMs }, signal);
  },

  'side.pullPart': ({ tab, at, index }, { services, caller }) =>
    services.sideView.part({ caller, view: readTab(tab) }, at, index),

  async 'side.input'({ tab, input }, { services, hands }) {
    await services.sideView.input(readTab(tab), readLiveInput(input), hands.site);
    return { ok: true };
  },

  async 'side.nav'({ tab, url, action, dialog }, { services, hands }) {
    await services.sideView.nav(readTab(tab), readNavigation({ url, action, dialog }), hands.site);
    return { ok: true };
  },
};

export async function openHere({ url }: { url: string }, services: Services): Promise<Result<'side.open'>> {
  const address = attempt(() => new URL(webUrl(url)).href);
  const tab = await openSidePage(services, address ?? rejectParam('url', 'an http(s) address without credentials'));
  return { ok: true, ...(tab && { tab }) };
}

export function readTab(tab: unknown): string {
  if (isWebTabId(tab)) return tab;
  throwBadRequest('tab must be a side-browser tab id (web-…).', { param: 'tab' });
}

function readSize({ width, height }: JsonObject) {
  const side = (value: unknown) => (Number.isFinite(value) ? clamp(Math.round(Number(value)), 200, 4096) : 200);
  return { width: side(width), height: side(height) };
}

function readNavigation(given: Record<'url' | 'action' | 'dialog', unknown>): SideNavigation {
  const { url, action, dialog } = given;
  if (Object.values(given).filter((value) => value !== undefined).length !== 1) {
    throwBadRequest('Give exactly one of url, action or dialog.');
  }
  const known = pageMoves.find((name) => name === action);
  if (isAddress(url)) return { url: url.trim() };
  if (known) return { action: known };
  if (dialog === 'accept' || dialog === 'dismiss') return { dialog };
  throwBadRequest('url is a web address, action back, forward or reload, dialog accept or dismiss.');
}
