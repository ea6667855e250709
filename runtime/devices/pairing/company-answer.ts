import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { asObject, asObjects, asText } from '../../../common/json.ts';
import type { OwnNumbers } from '../../../common/records/numbers.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { CompanyIsland } from '../company/company-island.ts';
import { type KeyGrant, readGrant } from '../company/company-key.ts';
import { liveDevice } from '../company/company-rights.ts';
import { settleDeviceRows } from '../company/relations.ts';
import {
  type DeviceCert,
  type DeviceRemoval,
  type DeviceRow,
  deviceRowOf,
  readDeviceCert,
  readDeviceRow,
  readSignedRow,
  readUserRow,
  type SignedDeviceRow,
  type UserRow,
  userRowOf,
} from '../company/signed-formats.ts';
import { type DeviceInfo, peerAddresses } from '../mesh/device-info.ts';

const maxNameChars = 80;
const maxListed = 10_000;
/** More would not open on the device that joins. */
const maxAnswerBytes = 290_000;
/** The newest. The others come with the first link. */
const shortRemovals = 20;

/** What a new device is given to be one of the company's. */
export interface CompanyAnswer {
  v: 1;
  company: { key: KeyGrant; name: string };
  cert: DeviceCert;
  row: SignedDeviceRow;
  me: OwnNumbers;
  users: UserRow[];
  devices: (DeviceRow & { addresses?: string[] })[];
  removed: DeviceRemoval[];
  phone?: { deviceId: string };
}

/** A browser is signed in, and gets neither the company's key nor its lists. */
export interface BrowserAnswer extends Pick<CompanyAnswer, 'v' | 'me'> {
  company: { name: string };
  phone: { deviceId: string; token: string };
}

/** `isShort`: it has to pass through the relay, whose answers are small. The newcomer hears of the others by sync. */
export function buildCompanyAnswer(
  { numbers, pcs }: Pick<Services, 'numbers' | 'pcs'>,
  island: CompanyIsland,
  { publicKey, companyName, isShort = false }: { publicKey: string; companyName: string; isShort?: boolean },
): CompanyAnswer {
  const device = liveDevice(numbers, publicKey);
  const key = island.keys.grant();
  const row = island.rowFor(publicKey);
  if (!device || !key || !row)
    throw new OstrelError('unavailable', 'This device has no number or company key here yet.');
  const me = { user: device.user, device: device.n };
  const all = numbers.devices().filter((entry) => entry.key && entry.ref && liveDevice(numbers, entry.key));
  const near = all.filter(({ key: other }) => other === publicKey || other === island.selfKey);
  const devices = isShort ? near : all;
  const needed = new Set(devices.map(({ user }) => user));
  const users = numbers.users().filter(({ n, role }) => !isShort || needed.has(n) || role === 'ceo');
  const answer: CompanyAnswer = {
    v: 1,
    company: { key, name: companyName.slice(0, maxNameChars) },
    cert: island.certFor(me.device, me.user, publicKey),
    row,
    me,
    users: users.map(userRowOf),
    devices: devices.map((entry) => {
      const addresses = entry.kind === 'pc' ? peerAddresses(pcs.store.get(entry.ref)?.addresses) : [];
      return dropUndefined({ ...deviceRowOf(entry), addresses: addresses.length > 0 ? addresses : undefined });
    }),
    // What stayed then is in the lists.
    removed: island.signed.removals
      .slice(0, isShort ? shortRemovals : undefined)
      .map(({ kept: _, keptSig: __, ...removal }) => removal),
  };
  const fits = isShort || Buffer.byteLength(JSON.stringify(answer)) <= maxAnswerBytes;
  return fits ? answer : buildCompanyAnswer({ numbers, pcs }, island, { publicKey, companyName, isShort: true });
}

/** On the device that joins. Nothing is written before all of it holds. */
export async function takeCompanyAnswer(
  services: Pick<Services, 'numbers' | 'pcs' | 'log' | 'devices'>,
  island: CompanyIsland,
  value: unknown,
  from: DeviceInfo,
): Promise<{ companyName: string }> {
  const { numbers, pcs, log, devices: mesh } = services;
  const answer = asObject(value);
  const company = asObject(answer.company);
  const companyKey = asText(asObject(company.key).pub);
  const cert = readDeviceCert(answer.cert, island.selfKey);
  if (cert?.company !== companyKey) refuse('the certificate is not for this device');
  const row = readSignedRow(answer.row);
  const isOurs = row?.device.key === island.selfKey && row.device.ref === pcs.self()?.id;
  if (row?.by !== from.pub || !isOurs) refuse('the device row is not signed by the device that accepted');
  const me = { user: cert.user, device: cert.device };
  const told = asObject(answer.me);
  const agree = [told.user, row.device.user].every((n) => n === me.user);
  if (!agree || [told.device, row.device.n].some((n) => n !== me.device)) refuse('the numbers differ');
  const users = asObjects(answer.users)
    .slice(0, maxListed)
    .flatMap((user) => readUserRow(user) ?? []);
  const listed = asObjects(answer.devices)
    .slice(0, maxListed)
    .flatMap((each) => {
      const device = readDeviceRow(each);
      return device ? { device, addresses: peerAddresses(each.addresses) } : [];
    });
  if (!listed.some(({ device }) => device.key === from.pub)) refuse('the device that accepted is not in its own list');
  if (readGrant(company.key)?.pub !== companyKey) refuse('the company key does not open');

  const lists = {
    users: users.map((user) => ({ ...user, status: 'active' as const })),
    devices: listed.map(({ device }) => ({ ...device, commOnly: device.commOnly === true })),
  };
  // Before the key: with it alone, this PC would answer for a company that it does not know.
  await numbers.join(lists, me);
  const addressesOf = ({ device, addresses }: (typeof listed)[number]) =>
    device.key === from.pub ? [...from.addresses, ...addresses] : addresses;
  settleDeviceRows(
    services,
    listed.map((each) => ({ key: each.device.key, addresses: addressesOf(each) })),
  );
  const failure = 'company key not kept – a linked device hands it over again';
  await guardedAsync(log, failure, () => island.keys.take(company.key, true));
  island.signed.keepRow(row);
  for (const removal of island.signed.removalsIn(answer)) island.signed.keepRemoval(removal);
  island.changed();
  for (const { id } of pcs.linked()) mesh.linked(id, 'joiner');
  log.info('joined a company', { ...me, devices: listed.length });
  return { companyName: asText(company.name).trim().slice(0, maxNameChars) };
}

function refuse(reason: string): never {
  throw new OstrelError('forbidden', `The company's answer does not hold: ${reason}.`);
}
