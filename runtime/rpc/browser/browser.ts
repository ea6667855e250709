import { readLiveInput } from '../../../common/browser/read-live-input.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import type { BrowserNavigation } from '../../browser/live/browser-live-view.ts';
import type { Handler } from '../registrar.ts';

const mostWatched = 8;
const actions = ['back', 'forward', 'reload'] as const;

/** What each connection watches, until it ends. */
const watched = new WeakMap<AbortSignal, Map<string, () => void>>();

export const listBrowsers: Handler<'browser.list'> = (_, { services }) => services.browserView.list();

export const subscribeBrowser: Handler<'browser.subscribe'> = ({ agentId }, { services, signal, topics }) => {
  const watches = watched.get(signal) ?? new Map<string, () => void>();
  if (!watches.has(agentId)) {
    if (watches.size >= mostWatched) throw new OstrelError('conflict', 'Too many browser views on this connection.');
    if (!watched.has(signal)) {
      signal.addEventListener('abort', () => {
        for (const release of watches.values()) release();
      });
      watched.set(signal, watches);
    }
    watches.set(agentId, services.browserView.watch(agentId));
  }
  topics.add(`browser:${agentId}`);
  return services.browserView.current(agentId);
};

export const unsubscribeBrowser: Handler<'browser.unsubscribe'> = ({ agentId }, { signal, topics }) => {
  const watches = watched.get(signal);
  watches?.get(agentId)?.();
  watches?.delete(agentId);
  topics.delete(`browser:${agentId}`);
  return { ok: true };
};

export const pullBrowser: Handler<'browser.pull'> = ({ agentId, ...request }, { services, scope, signal }) => {
  const caller = callerOf(scope);
  return services.browserPull.pull({ caller, view: agentId, gapMs: caller === 'owner' ? 500 : 1000 }, request, signal);
};

export const pullBrowserPart: Handler<'browser.pullPart'> = ({ agentId, at, index }, { services, scope }) =>
  services.browserPull.part({ caller: callerOf(scope), view: agentId }, at, index);

export const navigateBrowser: Handler<'browser.navigate'> = ({ agentId, ...to }, { services }) =>
  services.browserView.steer(agentId, readNavigation(to));

export const sendBrowserInput: Handler<'browser.input'> = async ({ agentId, tab, input }, { services }) => {
  if (!isTab(tab)) throw new OstrelError('bad_request', 'Invalid browser input (tab).', { details: { param: 'tab' } });
  await services.browserView.input(agentId, tab, readLiveInput(input));
  return { ok: true };
};

export const takeBrowserOver: Handler<'browser.takeover'> = ({ agentId, on, url, wake }, { services }) => {
  if (typeof on !== 'boolean') {
    throwBadRequest('Say on: true to take the browser over or on: false to hand it back.');
  }
  if (url !== undefined && !isAddress(url)) throwBadRequest('url must be a web address.');
  if (wake !== undefined && typeof wake !== 'boolean') throwBadRequest('wake must be true or false.');
  return services.browserView.takeover(agentId, { on, url, wake });
};

function readNavigation(given: Partial<Record<'tab' | 'url' | 'action' | 'window', unknown>>): BrowserNavigation {
  const { tab, url, action, window } = given;
  if (Object.values(given).filter((value) => value !== undefined).length !== 1) {
    throwBadRequest('Give exactly one of tab, url, action or window.');
  }
  const known = actions.find((name) => name === action);
  if (isTab(tab)) return { tab };
  if (isAddress(url)) return { url };
  if (known) return { action: known };
  if (window === 'show' || window === 'hide') return { window };
  throwBadRequest('tab is a tab id like t2, url a web address, action back, forward or reload, window show or hide.');
}

/** Names the viewer in what is paced for each of them. */
function callerOf(scope: CallerScope): string {
  return scope.kind === 'device' || scope.kind === 'person' ? scope.deviceId : 'owner';
}

function isTab(value: unknown): value is string {
  return typeof value === 'string' && /^t\d{1,6}$/.test(value);
}

function isAddress(value: unknown): value is string {
  return typeof value === 'string' && value.length <= 2000 && value.trim() !== '' && !/[\r\n]/.test(value);
}
