// A colleague without a PC of their own has their pane on this one, in the space "person:<id>".
import { throwBadRequest, throwNotFound, throwUnavailable } from '../../../common/errors.ts';
import { rejectOversizedParam, rejectParam } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import { asText, type JsonObject } from '../../../common/json.ts';
import { maxTabIdLength } from '../../../common/methods/tabs.ts';
import { GLOBAL_SPACE, type PaneTarget, type StoredTab } from '../../../common/records/side-tabs.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { webUrl } from '../../../common/web-address.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import { entryHere, isWebTab } from '../../pane/shared-form.ts';
import type { Services } from '../../services.ts';
import type { Handler } from '../registrar.ts';

export const listPaneTargets: Handler<'pane.targets'> = (_, { services }) => {
  const name = services.pcs.self()?.name || 'This PC';
  const here = { id: services.sideTabs.deviceId, name, online: true, self: true as const };
  const colleagues = services.people.list().filter(({ id, revokedAt }) => id !== humanId && !revokedAt);
  return [
    { id: humanId, me: true, name: 'Me', pcs: [here, ...panePcs(services, humanId)] },
    ...colleagues.map((person) => ({ id: person.id, name: person.name, pcs: panePcs(services, person.id) })),
  ];
};

/** The other PCs with a pane of the person, those that can be reached first. */
function panePcs({ pcs, devices }: Services, person: string): PaneTarget['pcs'] {
  const theirs = person === humanId ? pcs.own() : pcs.linked().filter(({ personId }) => personId === person);
  return theirs
    .map(({ id, name }) => ({ id, name, online: devices.isOnline(id) }))
    .sort((a, b) => Number(b.online) - Number(a.online));
}

export const openInPane: Handler<'pane.open'> = ({ person = humanId, pc, entry }, { services, scope }) => {
  const here = services.sideTabs.deviceId;
  const tab = entryHere(paneEntry(entry), here);
  const isOwner = person === humanId;
  if (!isOwner && services.people.require(person).revokedAt) throwNotFound('Person', { id: person });
  const isElsewhere = pc === undefined ? !isOwner && panePcs(services, person).length > 0 : !services.pcs.isThisPc(pc);
  if (isElsewhere) refuseNotBuilt('tabs in the pane of another PC');
  if (isWebTab(tab)) throwUnavailable("This PC has no browser pane open (it lives in Tamsel's window).");
  if (!isOwner && tab.panel !== 'remote' && canBeShared(tab)) refuseNotBuilt('pane shares');
  const agent = services.org.get(callingAgentId(scope) ?? '');
  const marked = agent ? { ...tab, by: { id: agent.id, name: agent.name } } : tab;
  services.sideTabs.putTab(isOwner ? GLOBAL_SPACE : `person:${person}`, marked);
  return { ok: true, pc: here };
};

export const sharePane: Handler<'pane.share'> = ({ entry }) => {
  if (canBeShared(paneEntry(entry))) return refuseNotBuilt('pane shares');
  throwBadRequest('This tab shows the same for everyone; I open it on their PC instead (Open on).');
};

function paneEntry(entry: JsonObject): StoredTab {
  const { id, panel, url } = entry;
  rejectOversizedParam('entry', entry, 4000);
  if (typeof id !== 'string' || !id || id.length > maxTabIdLength || /\p{Cc}/u.test(id))
    rejectParam('entry.id', 'a tab id');
  if (panel !== undefined && typeof panel !== 'string') rejectParam('entry.panel', 'a string');
  if (url !== undefined) webUrl(asText(url));
  return { ...entry, id };
}

function canBeShared({ panel, path }: StoredTab): boolean {
  if (panel === undefined || panel === 'remote' || panel === 'agent') return true;
  return ['file', 'folder', 'media'].includes(panel) && typeof path === 'string';
}
