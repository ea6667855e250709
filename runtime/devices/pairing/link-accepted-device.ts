import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { NewPerson } from '../../../common/records/pairing.ts';
import { fromBase64Url, sha256Hex } from '../../../machine/encodings.ts';
import type { Services } from '../../services.ts';
import { isMembersPc } from '../../sync/members/companys-part.ts';
import type { CompanyIsland } from '../company/company-island.ts';
import { liveDevice } from '../company/company-rights.ts';
import { relationOf } from '../company/relations.ts';
import { tellOfNewDevice } from '../company/tell-of-new-device.ts';
import type { DeviceInfo } from '../mesh/device-info.ts';
import { type BrowserAnswer, buildCompanyAnswer, type CompanyAnswer } from './company-answer.ts';
import type { Newcomers } from './newcomers.ts';
import type { AcceptedRequest } from './pairing-target.ts';

interface LinkParts {
  island: CompanyIsland;
  newcomers: Pick<Newcomers, 'add' | 'has'>;
  createPerson(person: NewPerson): string;
  companyName(): string;
}

/** The device is in with all that belongs to it, or not at all. */
export async function linkAcceptedDevice(
  services: Pick<
    Services,
    'clock' | 'db' | 'numbers' | 'pcs' | 'sync' | 'security' | 'notifications' | 'devices' | 'pwa' | 'people'
  >,
  { island, newcomers, createPerson, companyName }: LinkParts,
  { info, kind, user: chosen, newPerson, plans, replaces, by, isShort }: AcceptedRequest,
): Promise<CompanyAnswer | BrowserAnswer> {
  const { numbers, people, pcs, db } = services;
  const self = island.self();
  if (!(await island.keys.ready()) || !self) {
    const text = 'This device has no company key or numbers yet – accept on another device of the company.';
    throw new OstrelError('unavailable', text);
  }
  if (island.isGone(info.pub)) {
    const text = 'This device was removed from the company; a removed device does not come back with the same key.';
    throw new OstrelError('forbidden', text);
  }
  const isPc = info.kind === 'pc';
  const known = chosen ?? ownerAsBefore(services, info, newPerson);
  checkNotTaken(services, info, known);
  const { owner, deviceId, answer, isNew } = db.tx(() => {
    const user = known ?? numberOf(services, newPerson, createPerson);
    const isBack = kind === 'company' && people.takeBack(numbers.user(user)?.ref ?? '');
    const owner = numbers.user(user);
    if (!owner || owner.status === 'removed')
      throw new OstrelError('not_found', 'That person is not in the company any more.');
    // A browser has its token with the answer, and never links.
    const isNew = info.kind !== 'browser' && (pcs.store.get(info.id) === undefined || newcomers.has(info.id));
    const relation = relationOf(numbers, self.user, user, info.kind);
    const deviceId = isPc
      ? addPc(services, info, { ...relation, user })
      : services.pwa.pairPhone({ ...relation, info, user, replaces });
    numbers.setAddedBy([numbers.deviceByRef(deviceId)?.n ?? 0], by ?? self.device);
    if (isNew) newcomers.add(deviceId, known === undefined ? { made: owner.ref } : isBack ? { back: owner.ref } : {});
    const { personId } = relation;
    const isListedOnly = isMembersPc(db) && !people.repo.get(owner.ref);
    // A partner's PC is the company's, and they have joined all the same.
    if (owner.ref !== humanId && !isListedOnly)
      people.joinedWith(owner.ref, { id: deviceId, name: info.name }, isPc && personId ? plans : undefined);
    const answer = buildCompanyAnswer(services, island, { publicKey: info.pub, companyName: companyName(), isShort });
    return { owner, deviceId, answer, isNew };
  });
  if (!isNew) tellOfNewDevice(services, deviceId);
  if (isPc) return { ...answer, acceptedAt: numbers.device(by ?? self.device)?.name };
  if (info.kind !== 'browser') return { ...answer, phone: { deviceId } };
  const isOwn = owner.n === self.user && pcs.person() === humanId;
  const person = isOwn || owner.ref === humanId ? undefined : owner.ref;
  const token = services.pwa.tokenFor({ id: deviceId, name: info.name }, person);
  return { v: 1, me: answer.me, company: { name: answer.company.name }, phone: { deviceId, token } };
}

/** A device that asks again as the same person was accepted before, and went down before it had the answer. */
function ownerAsBefore(
  { numbers }: Pick<Services, 'numbers'>,
  info: DeviceInfo,
  person: NewPerson | undefined,
): number | undefined {
  const listed = liveDevice(numbers, info.pub);
  const isSame = listed?.ref === info.id && numbers.user(listed.user)?.name === person?.name;
  return isSame ? listed?.user : undefined;
}

function checkNotTaken(
  { pcs, numbers }: Pick<Services, 'numbers' | 'pcs'>,
  info: DeviceInfo,
  user: number | undefined,
): void {
  const fingerprint = sha256Hex(fromBase64Url(info.pub));
  const sameId = pcs.store.get(info.id);
  if (sameId && sameId.revokedAt === undefined && sameId.fingerprint !== fingerprint) {
    const text = 'This device id already belongs to a linked device with another key. Remove that device first.';
    throw new OstrelError('forbidden', text);
  }
  const sameKey = pcs.store.byFingerprint(fingerprint);
  // A phone that was installed anew takes the place of its old row.
  const isPhone = info.kind !== 'pc' && sameKey?.kind === 'phone';
  if (sameKey && sameKey.id !== info.id && !isPhone)
    throw new OstrelError('forbidden', 'This key already belongs to another device.');
  const listed = numbers.deviceByKey(info.pub);
  if (!listed || listed.user === user) return;
  const holder = numbers.user(listed.user)?.name ?? `user ${listed.user}`;
  const text = `${info.name} is in the devices list as ${holder}'s device already – remove it in Settings › Devices first.`;
  throw new OstrelError('conflict', text);
}

function numberOf(
  { numbers }: Pick<Services, 'numbers'>,
  person: NewPerson | undefined,
  createPerson: (person: NewPerson) => string,
): number {
  if (!person) throwBadRequest('Name the person this device belongs to.');
  const user = numbers.userOf(createPerson(person))?.n;
  if (user === undefined) throw new OstrelError('unavailable', 'The new person got no number here.');
  return user;
}

function addPc(
  { pcs, clock, devices: mesh }: Pick<Services, 'clock' | 'pcs' | 'devices'>,
  { id, name, pub, addresses }: DeviceInfo,
  relation: { user: number; personId?: string; joinedAs?: 'ceo' | 'employee' | 'colleague' },
): string {
  const now = clock.now();
  pcs.store.upsert({
    id,
    name,
    addresses,
    kind: 'pc',
    role: 'home',
    status: 'offline',
    self: false,
    publicKey: pub,
    fingerprint: sha256Hex(fromBase64Url(pub)),
    caps: pcs.store.get(id)?.caps ?? {},
    pairedAt: now,
    lastSeenAt: now,
    ...relation,
  });
  pcs.emit(id);
  mesh.linked(id, 'inviter');
  return id;
}
