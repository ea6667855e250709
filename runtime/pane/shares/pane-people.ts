import { throwBadRequest } from '../../../common/errors.ts';
import { humanId, ownerEntryId } from '../../../common/ids.ts';
import { asObject, asObjects, asText } from '../../../common/json.ts';
import { meantBy, severalText, toldApart } from '../../../common/named.ts';
import type { Device } from '../../../common/records/device.ts';
import { GLOBAL_SPACE, type PaneTarget } from '../../../common/records/side-tabs.ts';
import type { Services } from '../../services.ts';

export type PanePc = PaneTarget['pcs'][number];

/** Where a tab goes. */
export interface PanePlace {
  pc: PanePc;
  space: string;
}

/** The company's people with the PCs that their panes are on, the owner first. */
export function paneTargets(services: Services): PaneTarget[] {
  const { people, pcs } = services;
  const own = pcs.person();
  const others = people.list().filter(({ id, status }) => ![humanId, own].includes(id) && status !== 'revoked');
  // What is shared with one of two namesakes is seen by them alone.
  const names = toldApart(others, ({ id, name }) => name || id, [({ title }) => title, ({ id }) => id]);
  return [
    { id: humanId, me: true, name: people.nameOf(own) || 'Me', pcs: pcsOfPerson(services, humanId) },
    ...others.map(({ id }, index) => ({ id, name: names[index] ?? id, pcs: pcsOfPerson(services, id) })),
  ];
}

/** Whether a tab may be put in front of them. */
export function isInCompany({ people, pcs }: Services, person: string): boolean {
  if (person === humanId) return true;
  if (person === ownerEntryId) return pcs.ofCompany().length > 0;
  return people.list().some(({ id, status }) => id === person && status !== 'revoked');
}

function pcsOfPerson(services: Services, person: string): PanePc[] {
  const { pcs, devices } = services;
  const seen = ({ id, name }: Device): PanePc => ({ id, name, online: devices.isOnline(id) });
  const linked = pcs
    .linked()
    .filter((pc) => isTheirs(services, pc, person))
    .map(seen)
    .sort((a, b) => Number(b.online) - Number(a.online));
  if (person === humanId) return [thisPc(services), ...linked];
  return linked.length > 0 ? linked : pcsKnownToEmployer(services, person);
}

function isTheirs({ pcs }: Services, pc: Device, person: string): boolean {
  if (person === humanId) return pcs.of(pcs.person()).some(({ id }) => id === pc.id);
  if (person === ownerEntryId) return pcs.ofCompany().some(({ id }) => id === pc.id);
  return pcs.memberAt(pc) === person || pcs.of(person).some(({ id }) => id === pc.id);
}

function pcsKnownToEmployer({ kv }: Services, person: string): PanePc[] {
  const facts = asObject(kv.get('company.employer', 'facts'));
  const pcs = asObjects(asObjects(facts.people).find(({ id }) => id === person)?.pcs);
  return pcs.flatMap(({ id, name }) =>
    typeof id === 'string' && id ? [{ id, name: asText(name) || id, online: false }] : [],
  );
}

function thisPc({ pcs }: Services): PanePc {
  const { id = '', name } = pcs.self() ?? {};
  return { id, name: name || 'This PC', online: true, self: true };
}

/** Somebody without a PC of their own has their pane on the company's, in the space "person:<id>". */
export function choosePanePlace(
  services: Services,
  person: string,
  { pc: wanted, preferred }: { pc?: string; preferred?: string },
): PanePlace {
  const theirs = pcsOfPerson(services, person);
  const first = theirs[0];
  if (!first) {
    const [company] = services.pcs.ofCompany();
    const pc = company ? { id: company.id, name: company.name, online: true } : thisPc(services);
    return { pc, space: `person:${person}` };
  }
  if (wanted === undefined) {
    const pc = theirs.find(({ id }) => id === preferred) ?? theirs.find(({ online }) => online) ?? first;
    return { pc, space: GLOBAL_SPACE };
  }
  const named = meantBy(wanted, theirs, ({ name }) => name);
  if (named.is === 'one') return { pc: named.thing, space: GLOBAL_SPACE };
  if (named.is === 'several') throwBadRequest(severalText(wanted, named.things));
  const list = theirs.map(({ id, name }) => `${name} (${id})`).join(', ');
  throwBadRequest(`${wanted} is no PC of ${services.people.nameOf(person) ?? person}. Their PCs: ${list}.`);
}
