import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asNumber, asObjects, asText } from '../../../common/json.ts';
import type { AgentBrowserEntry } from '../../../common/records/live-view.ts';
import { isAgentOrScript } from '../../../common/rpc.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { otherPcOfAgent } from '../../pane/shares/pane-entry.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Services } from '../../services.ts';
import { seesAgentBrowser } from '../../visibility/shared-agent-browser.ts';
import { requireColleague } from '../callers/colleague-caller.ts';
import type { Handler } from '../registrar.ts';
import { browserHere, type SharedBrowserMethod } from './browser-here.ts';
import { askOtherPc, viewerOf } from './viewer.ts';

const mostWatched = 8;
const listMs = 3 * secondMs;

/** What each connection watches, until it ends. */
const watched = new WeakMap<AbortSignal, Map<string, () => void>>();

export const listBrowsers: Handler<'browser.list'> = async (_, { services, scope }) => {
  if (!isAgentOrScript(scope)) return listEverywhere(services);
  const listed = await services.browserView.list();
  const isHidden = ({ agentId }: AgentBrowserEntry) => services.browsers.takeovers.active(agentId);
  return listed.map((entry) => (isHidden(entry) ? { ...entry, url: '', title: 'A person uses it now.' } : entry));
};

/** On all of the person's PCs. One that does not answer soon has none to show. */
async function listEverywhere({ browserView, pcs, devices }: Services): Promise<AgentBrowserEntry[]> {
  const there = pcs.own().map(async ({ id, name }) => {
    if (!devices.isOnline(id)) return [];
    const answer = await devices.call(id, 'browser.list', null, { timeoutMs: listMs }).catch(() => []);
    return asObjects(answer).map(({ agentId, tabs, url, title }) => {
      return { agentId: asText(agentId), pc: name, tabs: asNumber(tabs) ?? 0, url: asText(url), title: asText(title) };
    });
  });
  const entries = (await Promise.all([browserView.list(), ...there])).flat();
  return entries.filter(({ agentId }, at) => entries.findIndex((entry) => entry.agentId === agentId) === at);
}

export const subscribeBrowser: Handler<'browser.subscribe'> = async ({ agentId }, context) => {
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

export const unsubscribeBrowser: Handler<'browser.unsubscribe'> = ({ agentId }, { signal, topics }) => {
  const watches = watched.get(signal);
  watches?.get(agentId)?.();
  watches?.delete(agentId);
  topics.delete(`browser:${agentId}`);
  return { ok: true };
};

/** On the PC that the agent runs on. */
export function useBrowser<Name extends SharedBrowserMethod>(name: Name): Handler<Name> {
  return (params, context) => {
    const { services, scope } = context;
    const pc = otherPcOfAgent(services, agentOf(params));
    if ('window' in params && params.window !== undefined) {
      if (scope.kind !== 'owner') throwBadRequest('The window can only be shown on the PC.');
      if (pc !== undefined) throwBadRequest('The window shows on the PC the agent runs on.');
    }
    const { seat } = params as { seat?: string };
    if (pc === undefined) return browserHere[name](params, viewerOf(context, seat));
    return askOtherPc(name, pc, dropUndefined({ ...params }), context, 'this browser');
  };
}

/** For a colleague, while the browser is shared with them. */
export function useSharedBrowser<Name extends SharedBrowserMethod>(name: Name): Handler<Name> {
  const use = useBrowser(name);
  return async (params, context) => {
    checkShared(agentOf(params), context);
    const answer = await use(params, context);
    // It may have been taken back while they waited for a picture.
    checkShared(agentOf(params), context);
    return answer;
  };
}

function agentOf(params: object): string {
  return (params as { agentId: string }).agentId;
}

function checkShared(agentId: string, context: RpcContext): void {
  if (seesAgentBrowser(context.services, requireColleague(context).id, agentId)) return;
  throw new OstrelError('not_found', "That agent's browser is not shared with you.", { details: { agentId } });
}
