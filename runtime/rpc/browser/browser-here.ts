import { readLiveInput } from '../../../common/browser/read-live-input.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { pageMoves } from '../../../common/records/live-view.ts';
import type { BrowserNavigation } from '../../browser/live/browser-live-view.ts';
import { checkAgentsBrowser } from '../../browser/why-no-browser.ts';
import type { Use, Viewer } from './viewer.ts';

export type SharedBrowserMethod =
  'browser.pull' | 'browser.pullPart' | 'browser.navigate' | 'browser.input' | 'browser.takeover';

/** What is done with the browser of an agent that runs on this PC, whoever asked and from wherever. */
export const browserHere: { [Name in SharedBrowserMethod]: Use<Name> } = {
  async 'browser.pull'({ agentId, ...request }, viewer) {
    const { services, caller, atWindow, signal, hands } = viewer;
    const view = { caller, view: agentId, gapMs: atWindow ? 500 : 1000, site: hands.site };
    return unlessTaken(agentId, viewer, async () => {
      const pulled = await services.browserPull.pull(view, request, signal);
      return viewer.isAgent && pulled.frame?.held ? { state: pulled.state } : pulled;
    });
  },

  'browser.pullPart': ({ agentId, at, index }, viewer) =>
    unlessTaken(agentId, viewer, async () =>
      viewer.services.browserPull.part({ caller: viewer.caller, view: agentId }, at, index),
    ),

  'browser.navigate'({ agentId, seat: _, ...to }, viewer) {
    checkAgentsBrowser(viewer);
    return unlessTaken(agentId, viewer, () =>
      viewer.services.browserView.steer(agentId, readNavigation(to), viewer.isAgent ? undefined : viewer.hands),
    );
  },

  async 'browser.input'({ agentId, tab, input }, { services, hands }) {
    if (!isTab(tab)) {
      throw new OstrelError('bad_request', 'Invalid browser input (tab).', { details: { param: 'tab' } });
    }
    await services.browserView.input(agentId, tab, readLiveInput(input), hands);
    return { ok: true };
  },

  'browser.takeover'({ agentId, on, url, wake }, { services, hands }) {
    if (typeof on !== 'boolean') {
      throwBadRequest('Say on: true to take the browser over or on: false to hand it back.');
    }
    if (url !== undefined && !isAddress(url)) throwBadRequest('url must be a web address.');
    if (wake !== undefined && typeof wake !== 'boolean') throwBadRequest('wake must be true or false.');
    return services.browserView.takeover(agentId, { on, url, wake, by: hands });
  },
};

/** Agents neither see nor steer a browser while a person has it, nor learn what became of it meanwhile. */
export async function unlessTaken<Answer>(
  agentId: string,
  { services, isAgent }: Pick<Viewer, 'services' | 'isAgent'>,
  work: () => Promise<Answer>,
): Promise<Answer> {
  const { takeovers } = services.browsers;
  if (isAgent) takeovers.guard(agentId);
  const answer = await work();
  if (isAgent) takeovers.guard(agentId);
  return answer;
}

function readNavigation(given: Partial<Record<'tab' | 'url' | 'action' | 'window', unknown>>): BrowserNavigation {
  const { tab, url, action, window } = given;
  if (Object.values(given).filter((value) => value !== undefined).length !== 1) {
    throwBadRequest('Give exactly one of tab, url, action or window.');
  }
  const known = pageMoves.find((name) => name === action);
  if (isTab(tab)) return { tab };
  if (isAddress(url)) return { url };
  if (known) return { action: known };
  if (window === 'show' || window === 'hide') return { window };
  throwBadRequest('tab is a tab id like t2, url a web address, action back, forward or reload, window show or hide.');
}

function isTab(value: unknown): value is string {
  return typeof value === 'string' && /^t\d{1,6}$/.test(value);
}

export function isAddress(value: unknown): value is string {
  return typeof value === 'string' && value.length <= 2000 && value.trim() !== '' && !/[\r\n]/.test(value);
}
