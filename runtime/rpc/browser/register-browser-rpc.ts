import { dropUndefined, eachField } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asNumber, asObjects, asText } from '../../../common/json.ts';
import { browserMethods } from '../../../common/methods/browser.ts';
import type { AgentBrowserEntry } from '../../../common/records/live-view.ts';
import { isAgentOrScript } from '../../../common/rpc.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { otherPcOfAgent } from '../../pane/shares/pane-entry.ts';
import type { Services } from '../../services.ts';
import { type Handler, registrar } from '../registrar.ts';
import { browserHere, type SharedBrowserMethod } from './browser-here.ts';
import { askOtherPc, asViewer, viewerOf } from './viewer.ts';

const mostWatched = 8;
const listMs = 3 * secondMs;

/** What each connection watches, until it ends. */
const watched = new WeakMap<AbortSignal, Map<string, () => void>>();

const listBrowsers: Handler<'browser.list'> = async (_, { services, scope }) => {
  if (!isAgentOrScript(scope)) return listEverywhere(services);
  const listed = await services.browserView.list();
  return listed.map((entry) => {
    const { agentId, tabs } = entry;
    const isHidden = services.browsers.takeovers.active(agentId);
    return isHidden ? { agentId, tabs, url: '', title: 'A person uses it now.' } : entry;
  });
};

const subscribeBrowser: Handler<'browser.subscribe'> = async ({ agentId }, context) => {
  const { services, signal, topics } = context;
  const isFar = otherPcOfAgent(services, agentId) !== undefined;
  // An agent that may not look now is refused before it watches.
  const look = () => useBrowser('browser.pull')({ agentId }, context);
  const first = isFar || isAgentOrScript(context.scope) ? await look() : undefined;
  // Nothing would end the watch of a connection that is gone.
  signal.throwIfAborted();
  const watches = watched.get(signal) ?? new Map<string, () => void>();
  if (!watches.has(agentId)) {
    if (watches.size >= mostWatched) throw new OstrelError('conflict', 'Too many browser views on this connection.');
    if (!watched.has(signal)) {
      signal.addEventListener('abort', () => {
        for (const release of watches.values()) release();
      });
      watched.set(signal, watches);
    }
    watches.set(agentId, (isFar ? services.farBrowsers : services.browserView).watch(agentId));
  }
  topics.add(`browser:${agentId}`);
  // A picture in parts would be asked for by `pullPart`; the next one comes whole.
  return first
    ? { state: first.state, ...(!first.parts && { frame: first.frame }) }
    : services.browserView.current(agentId);
};

const unsubscribeBrowser: Handler<'browser.unsubscribe'> = ({ agentId }, { signal, topics }) => {
  const watches = watched.get(signal);
  watches?.get(agentId)?.();
  watches?.delete(agentId);
  topics.delete(`browser:${agentId}`);
  return { ok: true };
};

const look = { agent: 'open', secure: true } as const;
const use = { agent: 'web', secure: true } as const;
/** Agents have tools of their own, which ask before they send or pay. */
const personally = { agent: 'person', secure: true, lasts: false } as const;

function shared<Name extends SharedBrowserMethod>(name: Name) {
  return { run: useBrowser(name), forColleague: useBrowser(name) };
}

export const registerBrowserRpc = registrar(browserMethods, {
  'browser.list': { ...look, run: listBrowsers },
  'browser.subscribe': { ...look, run: subscribeBrowser },
  'browser.unsubscribe': { ...look, run: unsubscribeBrowser },
  'browser.pull': { ...look, ...shared('browser.pull') },
  'browser.pullPart': { ...look, ...shared('browser.pullPart') },
  'browser.navigate': { ...use, ...shared('browser.navigate') },
  'browser.input': { ...personally, ...shared('browser.input') },
  'browser.takeover': { ...personally, ...shared('browser.takeover') },
});

/** On all of the person's PCs. One that does not answer soon has none to show. */
async function listEverywhere({ browserView, pcs, devices }: Services): Promise<AgentBrowserEntry[]> {
  const there = pcs.own().map(async ({ id, name }) => {
    if (!devices.isOnline(id)) return [];
    const answer = await devices.call(id, 'browser.list', null, { timeoutMs: listMs }).catch(() => []);
    return asObjects(answer).map(({ agentId, tabs, url, title }) => {
      const shown = { tabs: asNumber(tabs) ?? 0, url: asText(url), title: asText(title) };
      return eachField<AgentBrowserEntry>({ agentId: asText(agentId), pc: name, ...shown });
    });
  });
  const entries = (await Promise.all([browserView.list(), ...there])).flat();
  return entries.filter(({ agentId }, at) => entries.findIndex((entry) => entry.agentId === agentId) === at);
}

/** On the PC that the agent runs on, for a colleague too while the browser is shared with them. */
function useBrowser<Name extends SharedBrowserMethod>(name: Name): Handler<Name> {
  return (params, context) => {
    const { services, scope } = context;
    const { agentId, seat } = params as { agentId: string; seat?: string };
    const key = `agent:${agentId}`;
    const pc = otherPcOfAgent(services, agentId);
    if ('window' in params && params.window !== undefined) {
      if (scope.kind !== 'owner') throwBadRequest('The window can only be shown on the PC.');
      if (pc !== undefined) throwBadRequest('The window shows on the PC the agent runs on.');
    }
    if (pc !== undefined) return askOtherPc(name, { key, pc }, dropUndefined({ ...params }), context, 'this browser');
    return asViewer(
      () => viewerOf(context, { key }, seat),
      (viewer) => browserHere[name](params, viewer),
    );
  };
}
