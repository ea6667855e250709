import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { rejectOversizedParam, rejectParam } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import { paneMethods } from '../../../common/methods/pane.ts';
import { tabMethods } from '../../../common/methods/tabs.ts';
import { type CallerScope, callingAgentId, isAgentOrScript } from '../../../common/rpc.ts';
import { holderOf, shareKeyOf } from '../../pane/shares/pane-entry.ts';
import { choosePanePlace, isInCompany, paneTargets } from '../../pane/shares/pane-people.ts';
import type { Giver } from '../../pane/shares/pane-shares.ts';
import { readEntry, readPcs } from '../../pane/shares/read-entry.ts';
import { agentsShowText } from '../../pane/side-tabs-file.ts';
import { tabPositionOf } from '../../pane/tab-positions.ts';
import type { Services } from '../../services.ts';
import { colleagueSideTabs } from '../../visibility/colleague-side-tabs.ts';
import { requireColleague } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';

const listPaneTargets: Handler<'pane.targets'> = (_, { services }) => paneTargets(services);

/** Others get live what only this PC or its agents have: they see it as long as it is shared with them. */
const openInPane: Handler<'pane.open'> = async ({ person = humanId, pc, entry }, { services, scope, signal }) => {
  const tab = readEntry(entry);
  const { paneShares } = services;
  checkShowing(scope, [person]);
  if (!isInCompany(services, person)) throwNotFound('Person', { id: person });
  const by = giverOf(services, scope);
  const isLive = tab.panel !== undefined && tab.panel !== 'remote' && shareKeyOf(tab) !== undefined;
  if (person !== humanId && isLive) {
    const pcs = pc === undefined ? {} : { [person]: pc };
    await paneShares.share(tab, { add: [person], again: true, pcs, by }, signal);
    const place = choosePanePlace(services, person, { pc, preferred: holderOf(services, tab) });
    return { ok: true, pc: place.pc.id };
  }
  const marked = callingAgentId(scope) && tab.panel !== undefined ? { ...tab, by } : tab;
  return { ok: true, pc: (await paneShares.put(person, marked, { pc, mode: 'open', by, signal })).pc.id };
};

const sharePane: Handler<'pane.share'> = async ({ entry, people, add, remove, pcs }, { services, scope, signal }) => {
  checkShowing(scope, [...(people ?? []), ...(add ?? [])]);
  const change = { people, add, remove, pcs: readPcs(pcs), by: giverOf(services, scope) };
  return { ok: true, people: await services.paneShares.share(readEntry(entry), change, signal) };
};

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

/** An agent shows others something by its tool, which asks the owner each time. */
function checkShowing(scope: CallerScope, people: readonly string[]): void {
  if (isAgentOrScript(scope) && people.some((id) => id !== humanId)) throw new OstrelError('forbidden', agentsShowText);
}

function giverOf({ agents }: Services, scope: CallerScope): Giver {
  const agent = agents.get(callingAgentId(scope) ?? '');
  return agent ? { id: agent.id, name: agent.name } : { id: humanId, name: 'You' };
}
