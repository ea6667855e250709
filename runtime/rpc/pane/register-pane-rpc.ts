import { OstrelError } from '../../../common/errors.ts';
import { rejectOversizedParam, rejectParam } from '../../../common/fields/params.ts';
import { paneMethods } from '../../../common/methods/pane.ts';
import { tabMethods } from '../../../common/methods/tabs.ts';
import { isAgentOrScript } from '../../../common/rpc.ts';
import { tabPositionOf } from '../../pane/tab-positions.ts';
import { colleagueSideTabs } from '../../visibility/colleague-side-tabs.ts';
import { requireColleague } from '../callers/colleague-caller.ts';
import { type Handler, registrar } from '../registrar.ts';
import { listPaneTargets, openInPane, sharePane } from './pane.ts';

export const registerPaneRpc = registrar(paneMethods, {
  'pane.targets': { agent: 'setup', secure: true, run: listPaneTargets },
  'pane.open': { agent: 'setup', secure: true, run: openInPane },
  'pane.share': { agent: 'setup', secure: true, run: sharePane },
});

const getColleagueTabs: Handler<'tabs.get'> = (_, context) => {
  const { services } = context;
  return colleagueSideTabs(services, requireColleague(context).id, services.sideTabs.sharedSideTabs());
};

const setTabs: Handler<'tabs.set'> = ({ spaces, closed = [], known }, { services, scope }) => {
  rejectOversizedParam('spaces', spaces, 400_000);
  // A listed website loads where the pane is open: agents open theirs by a tool, which asks.
  services.sideTabs.applyTabsLayout(spaces, closed, { known, mayOpen: !isAgentOrScript(scope) });
  return { ok: true };
};

const takeWebsites: Handler<'tabs.websites'> = (news, { services, scope }) => {
  if (scope.kind !== 'owner' || !scope.main) throw new OstrelError('forbidden', 'Only the window knows its websites.');
  return { websites: services.sideTabs.takeWebsites({ ...news }) };
};

const reportPosition: Handler<'tabs.position'> = ({ tab, fraction, line, time, from }, { services }) => {
  const position = tabPositionOf({ tab, fraction, line, time, from });
  services.tabPositions.report(position ?? rejectParam('params', 'a tab position {tab, fraction, line?, time?, from}'));
  return { ok: true };
};

export const registerTabsRpc = registrar(tabMethods, {
  'tabs.get': {
    agent: 'open',
    run: (_, { services }) => services.sideTabs.sharedSideTabs(),
    forColleague: getColleagueTabs,
  },
  'tabs.set': { agent: 'open', run: setTabs },
  'tabs.websites': { agent: 'person', secure: true, run: takeWebsites },
  'tabs.position': { agent: 'open', run: reportPosition },
  'tabs.positions': { agent: 'open', run: (_, { services }) => services.tabPositions.list() },
});
