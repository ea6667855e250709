// Without links between PCs every pane lives on this one: a colleague's is the space "person:<id>".
import { throwBadRequest, throwNotFound, throwUnavailable } from '../../../common/errors.ts';
import { rejectOversizedParam, rejectParam } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import { asText, type JsonObject } from '../../../common/json.ts';
import { maxTabIdLength } from '../../../common/methods/tabs.ts';
import { GLOBAL_SPACE, type StoredTab } from '../../../common/records/side-tabs.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { webUrl } from '../../../common/web-address.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import { entryHere, isWebTab } from '../../pane/shared-form.ts';
import type { Handler } from '../registrar.ts';
import { requireThisPc } from '../system/require-this-pc.ts';

export const listPaneTargets: Handler<'pane.targets'> = (_, { services }) => {
  const name = services.pcs.self()?.name || 'This PC';
  const colleagues = services.people.list().filter(({ id, revokedAt }) => id !== humanId && !revokedAt);
  return [
    { id: humanId, me: true, name: 'Me', pcs: [{ id: services.sideTabs.deviceId, name, online: true, self: true }] },
    ...colleagues.map((person) => ({ id: person.id, name: person.name, pcs: [] })),
  ];
};

export const openInPane: Handler<'pane.open'> = ({ person = humanId, pc, entry }, { services, scope }) => {
  const here = services.sideTabs.deviceId;
  const tab = entryHere(paneEntry(entry), here);
  const isOwner = person === humanId;
  requireThisPc(services, pc);
  if (!isOwner && services.people.require(person).revokedAt) throwNotFound('Person', { id: person });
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
