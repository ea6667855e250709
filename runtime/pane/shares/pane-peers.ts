import { throwBadRequest } from '../../../common/errors.ts';
import { humanId, ownerEntryId } from '../../../common/ids.ts';
import { asObject, asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { checkGiven } from './check-given.ts';
import { relayPaneCall } from './pane-calls.ts';
import type { Giver } from './pane-shares.ts';
import { isTabId, readEntry, readPcs } from './read-entry.ts';

const maxPeople = 200;

/** What the company's other PCs may do with the panes on this one. */
export function registerPanePeers(services: Services): void {
  const { devices, paneShares, sideTabs, pcs, people } = services;
  const pcOf = (caller: string) => pcs.linked().find(({ id }) => id === caller);
  const isColleagues = (caller: string) => {
    const pc = pcOf(caller);
    return !pc || pcs.roleOf(pc) === 'employee';
  };
  const checkCaller = (method: string, params: JsonObject, caller: string) => {
    if (isColleagues(caller)) checkGiven(method, params, caller);
  };
  /** Whose PC it comes from, unless it is the person's own. The company's PC says for whom it passes something on. */
  const giverBehind = (caller: string, params: JsonObject): Giver | undefined => {
    const passedFor = asText(params.for);
    if (!passedFor && pcs.isOwnPc(caller)) return undefined;
    const pc = pcOf(caller);
    const member = isColleagues(caller) ? (pc?.personId ?? caller) : passedFor || (pc && pcs.memberAt(pc));
    const by = readGiver(params.by);
    // To their own PC, everybody is "You".
    const said = by?.id === humanId ? undefined : by?.name;
    return member
      ? { id: member, name: people.nameOf(member) ?? said ?? '' }
      : { id: ownerEntryId, name: said ?? people.nameOf(ownerEntryId) ?? '' };
  };
  devices.register('pane.put', async (sent, caller) => {
    const params = asObject(sent);
    const entry = readEntry(params.entry);
    checkCaller('pane.put', params, caller);
    const space = asText(params.space) || undefined;
    const giver = giverBehind(caller, params);
    const id = giver
      ? paneShares.takeFrom(giver, entry, space)
      : await paneShares.putHere(entry, space, readGiver(params.by));
    return { id };
  });
  devices.register('pane.remove', (sent, caller) => {
    const params = asObject(sent);
    const { id, space } = params;
    if (!isTabId(id) || !id) throwBadRequest('id must be a tab id.');
    checkCaller('pane.remove', params, caller);
    return { ok: true, from: sideTabs.removeTab(id, asText(space) || undefined) };
  });
  devices.register('pane.share', async (sent, _, signal) => {
    const { entry, people, add, again, remove, pcs: given, by } = asObject(sent);
    const change = { people: readPeople(people), add: readPeople(add), remove: readPeople(remove) };
    const shared = { ...change, again: again === true, pcs: readPcs(given), by: readGiver(by) };
    return { ok: true, people: await paneShares.share(readEntry(entry), shared, signal) };
  });
  devices.register('pane.relay', (sent, caller, signal) => relayPaneCall(services, asObject(sent), caller, signal));
}

function readGiver(by: unknown): Giver | undefined {
  if (!isPlainObject(by) || typeof by.id !== 'string' || typeof by.name !== 'string') return undefined;
  return { id: firstChars(by.id, 80), name: firstChars(by.name, 80) };
}

function readPeople(ids: unknown): string[] | undefined {
  if (!Array.isArray(ids)) return undefined;
  const isPerson = (id: unknown): id is string =>
    id === humanId || id === ownerEntryId || /^per_[\w-]{1,80}$/.test(asText(id));
  return ids.filter(isPerson).slice(0, maxPeople);
}
