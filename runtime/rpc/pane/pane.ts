import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { type CallerScope, callingAgentId, isAgentOrScript } from '../../../common/rpc.ts';
import { holderOf, shareKeyOf } from '../../pane/shares/pane-entry.ts';
import { choosePanePlace, isInCompany, paneTargets } from '../../pane/shares/pane-people.ts';
import type { Giver } from '../../pane/shares/pane-shares.ts';
import { readEntry, readPcs } from '../../pane/shares/read-entry.ts';
import { agentsShowText } from '../../pane/side-tabs-file.ts';
import type { Services } from '../../services.ts';
import type { Handler } from '../registrar.ts';

export const listPaneTargets: Handler<'pane.targets'> = (_, { services }) => paneTargets(services);

/** Others get live what only this PC or its agents have: they see it as long as it is shared with them. */
export const openInPane: Handler<'pane.open'> = async (
  { person = humanId, pc, entry },
  { services, scope, signal },
) => {
  const tab = readEntry(entry);
  const { paneShares } = services;
  checkShowing(scope, [person]);
  if (!isInCompany(services, person)) throwNotFound('Person', { id: person });
  const by = giverOf(services, scope);
  const isLive = tab.panel !== undefined && tab.panel !== 'remote' && shareKeyOf(tab) !== undefined;
  if (person !== humanId && isLive) {
    await paneShares.share(tab, { add: [person], pcs: pc === undefined ? {} : { [person]: pc }, by }, signal);
    const place = choosePanePlace(services, person, { pc, preferred: holderOf(services, tab) });
    return { ok: true, pc: place.pc.id };
  }
  const marked = callingAgentId(scope) && tab.panel !== undefined ? { ...tab, by } : tab;
  return { ok: true, pc: (await paneShares.put(person, marked, { pc, mode: 'open', by, signal })).pc.id };
};

export const sharePane: Handler<'pane.share'> = async (
  { entry, people, add, remove, pcs },
  { services, scope, signal },
) => {
  checkShowing(scope, [...(people ?? []), ...(add ?? [])]);
  const change = { people, add, remove, pcs: readPcs(pcs), by: giverOf(services, scope) };
  return { ok: true, people: await services.paneShares.share(readEntry(entry), change, signal) };
};

/** An agent shows others something by its tool, which asks the owner each time. */
function checkShowing(scope: CallerScope, people: readonly string[]): void {
  if (isAgentOrScript(scope) && people.some((id) => id !== humanId)) throw new OstrelError('forbidden', agentsShowText);
}

function giverOf({ agents }: Services, scope: CallerScope): Giver {
  const agent = agents.get(callingAgentId(scope) ?? '');
  return agent ? { id: agent.id, name: agent.name } : { id: humanId, name: 'You' };
}
