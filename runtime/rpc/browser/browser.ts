import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { otherPcOfAgent } from '../../pane/shares/pane-entry.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { personSideTabs } from '../../visibility/person-side-tabs.ts';
import { requirePerson } from '../callers/person-caller.ts';
import type { Handler } from '../registrar.ts';
import { browserHere, type SharedBrowserMethod } from './browser-here.ts';
import { askOtherPc, viewerOf } from './viewer.ts';

const mostWatched = 8;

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

/** On the PC that the agent runs on. */
export function useBrowser<Name extends SharedBrowserMethod>(name: Name): Handler<Name> {
  return (params, context) => {
    const { services, scope } = context;
    const pc = otherPcOfAgent(services, agentOf(params));
    // An agent would take the page away from under the person's hands.
    if (name === 'browser.navigate' && callingAgentId(scope)) services.browsers.takeovers.guard(agentOf(params));
    if ('window' in params && params.window !== undefined) {
      if (scope.kind !== 'owner') throwBadRequest('The window can only be shown on the PC.');
      if (pc !== undefined) throwBadRequest('The window shows on the PC the agent runs on.');
    }
    if (pc === undefined) return browserHere[name](params, viewerOf(context));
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
  const { db, sideTabs, paneShares } = context.services;
  const person = requirePerson(context);
  const { spaces } = personSideTabs(db, person.id, sideTabs.sharedSideTabs());
  const isShown = Object.values(spaces).some(({ tabs }) =>
    tabs.some((tab) => tab.panel === 'agent' && tab.agentId === agentId),
  );
  if (isShown || paneShares.isSharedWith(`agent:${agentId}`, person.id)) return;
  throw new OstrelError('not_found', "That agent's browser is not shared with you.", { details: { agentId } });
}
