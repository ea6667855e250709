import { randomUUID } from 'node:crypto';
import type { LinkRole } from '../../../common/devices/link-role.ts';
import { errorText, OstrelError, throwBadRequest, throwNotFound, throwUnavailable } from '../../../common/errors.ts';
import { humanId, isPersonId, ownerEntryId } from '../../../common/ids.ts';
import { asObject, asText } from '../../../common/json.ts';
import { GLOBAL_SPACE, isSpaceKey, isWebTabId, type StoredTab } from '../../../common/records/side-tabs.ts';
import { cleanAddress } from '../../../common/redaction/clean-address.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { openSidePage } from '../live/open-side-page.ts';
import { isWebTab, tabForPcs } from '../shared-form.ts';
import { callPc } from './pane-calls.ts';
import { asHeldBy, entryFor, holderOf, shareKeyOf } from './pane-entry.ts';
import { choosePanePlace, isInCompany, type PanePc } from './pane-people.ts';
import { type SharePlace, ShareRecords } from './share-records.ts';

const maxFromColleague = 30;

export interface Giver {
  id: string;
  name: string;
}

export interface ShareChange {
  /** Everybody who sees it from now on; else `add` and `remove`. */
  people?: string[];
  add?: string[];
  remove?: string[];
  /** Puts it before those in `add` who see it already, too: they may have closed it. */
  again?: boolean;
  /** The PC of each person. */
  pcs?: Record<string, string>;
  by?: Giver;
}

interface PutOptions {
  pc?: string;
  mode: 'open' | 'share';
  by?: Giver;
  signal?: AbortSignal;
}

interface Put {
  pc: PanePc;
  id: string;
  space: string;
}

/** Who sees which tab, on which of the company's PCs. */
export class PaneShares {
  readonly #records: ShareRecords;
  /** Those whom a tab is on its way to, by share key. Whoever is taken off meanwhile is no longer among them. */
  readonly #coming = new Map<string, Set<string>>();

  constructor(private readonly services: Services) {
    this.#records = new ShareRecords(services);
    this.#records.noteOlder(() => this.#shownBefore());
    services.bus.on('person.removed', ({ id }) => this.#dropPerson(id));
    services.bus.on('person.upserted', ({ id, status }) => {
      if (status === 'revoked') this.#dropPerson(id);
    });
  }

  /** Puts the tab into a person's pane, on the PC that they have it on. */
  async put(person: string, entry: StoredTab, { pc: wanted, mode, by, signal }: PutOptions): Promise<Put> {
    const { services } = this;
    if (!isInCompany(services, person)) throwNotFound('Person', { id: person });
    const here = this.#here;
    const preferred = holderOf(services, entry) ?? here;
    const { pc, space } = choosePanePlace(services, person, { pc: wanted, preferred });
    const given =
      entry.panel === 'agent' ? this.#agentTab(entry, preferred, pc.id) : entryFor(entry, pc.id, here, mode);
    if (pc.id === here) return { pc, space, id: await this.putHere(given, space, by) };
    const params = { entry: given, by, ...(space !== GLOBAL_SPACE && { space }) };
    const answer = asObject(await callPc(services, pc.id, 'pane.put', params, { signal }));
    return { pc, space, id: asText(answer.id) || given.id };
  }

  /** Somebody else's. A page would load with the sign-ins of whoever is here: it is a mere link until they press it. */
  takeFrom(giver: Giver, given: StoredTab, space = GLOBAL_SPACE): string {
    const { sideTabs, clock } = this.services;
    const taken = this.#entryOf(given, space);
    const entry: StoredTab = { ...(isWebTab(taken) ? linkTo(taken) : taken), by: { ...giver, at: clock.now() } };
    const { id } = entry;
    const { spaces } = sideTabs.sharedSideTabs();
    const theirs = Object.values(spaces).flatMap(({ tabs }) => tabs.filter(({ by }) => asObject(by).id === giver.id));
    const isKnown = spaces[space]?.tabs.some((tab) => tab.id === id);
    if (theirs.length >= maxFromColleague && !isKnown)
      throw new OstrelError('rate_limited', `${theirs.length} of your tabs are open there. Ask for some to be closed.`);
    sideTabs.putTab(space, entry);
    return id;
  }

  async putHere(given: StoredTab, space = GLOBAL_SPACE, by?: Giver): Promise<string> {
    const { sideTabs } = this.services;
    const entry = this.#entryOf(given, space);
    if (!isWebTab(entry)) {
      sideTabs.putTab(space, entry);
      return entry.id;
    }
    const holding = isWebTabId(entry.id) ? sideTabs.spaceOfTab(entry.id) : undefined;
    if (holding === undefined) {
      const url = asText(entry.url);
      if (!url) throw new OstrelError('not_found', 'That page is not open here any more.');
      if (!this.services.host.sideBrowser)
        throwUnavailable("This PC has no browser pane open (it lives in Tamsel's window).");
      return openSidePage(this.services, url, { space, by });
    }
    sideTabs.putTab(holding, entry);
    return entry.id;
  }

  /** Gives those who see the tab from now on. */
  async share(entry: StoredTab, change: ShareChange, signal?: AbortSignal): Promise<string[]> {
    const { services } = this;
    const holder = holderOf(services, entry);
    if (holder === undefined)
      throwBadRequest('This tab shows the same for everyone; I open it on their PC instead (Open on).');
    const held = asHeldBy(entry, holder);
    if (holder !== this.#here) {
      const { people } = asObject(await callPc(services, holder, 'pane.share', { entry: held, ...change }, { signal }));
      return Array.isArray(people) ? people.filter((id) => typeof id === 'string') : [];
    }
    const key = shareKeyOf(held) ?? '';
    const before = this.peopleOf(key);
    const { people, add, remove = [] } = change;
    if (!people && !add && !change.remove) return before;
    const wanted = new Set(people ?? [...before, ...(add ?? [])].filter((id) => !remove.includes(id)));
    if ([...wanted].some((person) => !before.includes(person) || add?.includes(person))) this.noteShown(held);
    this.#takeFrom(key, held, (person) => !wanted.has(person));
    const toPut = [...wanted].filter((person) => !before.includes(person) || (change.again && add?.includes(person)));
    const failures = await this.#shareWith(key, held, toPut, change, signal);
    if (failures.length > 0) throwUnavailable(`Not reached now: ${failures.join('; ')}. The others see it.`);
    return this.peopleOf(key);
  }

  /** The host on which others see and use the page. */
  siteOf(key: string): string {
    return this.#records.site(key) ?? '';
  }

  /** What stands there now is what others see from here on, unless another host is named. */
  noteShown(entry: StoredTab, site?: string): void {
    const held = asHeldBy(entry, this.#here);
    const key = shareKeyOf(held);
    if (key === undefined || holderOf(this.services, entry) !== this.#here) return;
    if (isWebTab(held)) this.#records.setSite(key, site ?? urlHost(this.#addressOf(held)));
    if (held.panel === 'agent') {
      const page = this.services.browsers.viewOf(asText(held.agentId))?.active;
      this.#records.setSite(key, urlHost(page?.url() ?? ''));
    }
  }

  peopleOf(key: string): string[] {
    return this.#records.get(key).people;
  }

  /** Notes where a tab was put by itself, so that ending its share takes it away there too. */
  notePlace(key: string, { pc, space }: Put, person: string): void {
    // They may have been removed while the tab was on its way.
    if (!isInCompany(this.services, person)) throwNotFound('Person', { id: person });
    this.#records.add(key, { person, pc: pc.id, space }, person === humanId ? undefined : person);
  }

  /** Ends the share everywhere. Gives how many other PCs the tab was taken off. */
  async end(entry: StoredTab): Promise<number> {
    const key = shareKeyOf(entry) ?? '';
    this.#coming.delete(key);
    const places = this.#records.drop(key, () => true).filter(({ pc }) => pc !== this.#here);
    const taken = await Promise.all(places.map((place) => this.#take(place, entry)));
    return new Set(places.filter((_, index) => taken[index]).map(({ pc }) => pc)).size;
  }

  isSharedWith(key: string, person: string): boolean {
    return person === humanId || this.#records.includes(key, person);
  }

  /** The person for whom another PC asks, once they may see what stands under the key. */
  requireShared(caller: string, key: string, askedFor: unknown): string {
    const pc = this.services.pcs.linked().find(({ id }) => id === caller);
    const person = pc && personBehind(this.services.pcs.roleOf(pc), pc.personId, askedFor);
    if (person !== undefined && this.isSharedWith(key, person)) return person;
    throw new OstrelError('forbidden', 'That is not shared with you.');
  }

  /** Another PC may have no record of the agent, and learns its name and place from the tab. */
  #agentTab(entry: StoredTab, holder: string, pc: string): StoredTab {
    const name = pc === this.#here ? undefined : this.services.agents.get(asText(entry.agentId))?.name;
    return { ...entry, ...(holder !== pc && { device: holder }), ...(name !== undefined && { name }) };
  }

  /** An older version kept no host with a page that was shown. */
  #shownBefore(): Record<string, string> {
    const tabs = Object.values(this.services.sideTabs.layout() ?? {}).flatMap((space) => space.tabs);
    return Object.fromEntries(tabs.filter(isWebTab).map(({ id, url }) => [id, urlHost(asText(url))]));
  }

  #addressOf({ id, url }: StoredTab): string {
    const tabs = Object.values(this.services.sideTabs.layout() ?? {}).flatMap((space) => space.tabs);
    return asText(tabs.find((tab) => tab.id === id)?.url) || asText(url);
  }

  get #here(): string {
    return this.services.sideTabs.deviceId;
  }

  async #shareWith(
    key: string,
    entry: StoredTab,
    people: string[],
    { pcs = {}, by }: ShareChange,
    signal?: AbortSignal,
  ): Promise<string[]> {
    const coming = this.#coming.get(key) ?? new Set<string>();
    this.#coming.set(key, coming);
    for (const person of people) coming.add(person);
    const failures: string[] = [];
    for (const person of people) {
      try {
        if (!coming.has(person)) continue;
        const put = await this.put(person, entry, { pc: pcs[person], mode: 'share', by, signal });
        if (this.#coming.get(key)?.has(person)) this.notePlace(key, put, person);
        else await this.#take({ person, pc: put.pc.id, space: put.space }, entry);
      } catch (error) {
        failures.push(`${this.services.people.nameOf(person) ?? person} (${errorText(error)})`);
      } finally {
        coming.delete(person);
      }
    }
    if (coming.size === 0 && this.#coming.get(key) === coming) this.#coming.delete(key);
    return failures;
  }

  /** They may see it no longer from here on; their panes follow as their PCs are reached. */
  #takeFrom(key: string, entry: StoredTab, isDropped: (person: string) => boolean): void {
    const coming = this.#coming.get(key);
    for (const person of [...(coming ?? [])]) if (isDropped(person)) coming?.delete(person);
    for (const place of this.#records.drop(key, isDropped)) {
      if (place.person !== humanId) void this.#take(place, entry);
    }
  }

  async #take({ pc, space }: SharePlace, entry: StoredTab): Promise<boolean> {
    const { services } = this;
    const { id } = tabForPcs(entry, this.#here);
    const taken = await guardedAsync(services.log, 'a shared tab was not taken back', async () => {
      if (pc === this.#here) return services.sideTabs.removeTab(id, space).length > 0;
      await callPc(services, pc, 'pane.remove', { id, space });
      return true;
    });
    return taken ?? false;
  }

  #dropPerson(person: string): void {
    for (const coming of this.#coming.values()) coming.delete(person);
    for (const key of this.#records.keys()) this.#records.drop(key, (id) => id === person);
  }

  #entryOf(given: StoredTab, space: string): StoredTab {
    if (!isSpaceKey(space) || !/^(global$|person:)/.test(space)) throwBadRequest("A tab goes into a person's pane.");
    return space === GLOBAL_SPACE ? asHeldBy(given, this.#here) : given;
  }
}

function linkTo({ url }: StoredTab): StoredTab {
  const address = cleanAddress(asText(url));
  if (!address) throwBadRequest('That is no web page.');
  const link = randomUUID();
  return { id: `link:${link}`, panel: 'link', link, url: address };
}

function personBehind(role: LinkRole, personId: string | undefined, askedFor: unknown): string | undefined {
  if (role === 'employee') return personId;
  const named = askedFor === ownerEntryId || isPersonId(askedFor) ? String(askedFor) : undefined;
  return named ?? (role === 'ceo' ? humanId : ownerEntryId);
}
