import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { OwnNumbers } from '../../../common/records/numbers.ts';
import type { SecurityMode } from '../../../common/security/security-settings.ts';
import type { Services } from '../../services.ts';
import type { CompanyIsland } from '../company/company-island.ts';
import type { KeyGrant } from '../company/company-key.ts';
import { liveDevice } from '../company/company-rights.ts';
import {
  type DeviceCert,
  type DeviceRemoval,
  type DeviceRow,
  deviceRowOf,
  type SignedDeviceRow,
  type UserRow,
  userRowOf,
} from '../company/signed-formats.ts';
import { peerAddresses } from '../mesh/device-info.ts';

const maxNameChars = 80;
/** More would not open on the device that joins. */
const maxAnswerBytes = 290_000;
/** The newest. The others come with the first link. */
const shortRemovals = 20;

/** What a new device is given to be one of the company's. */
export interface CompanyAnswer {
  v: 1;
  company: { key: KeyGrant; name: string; security: SecurityMode };
  cert: DeviceCert;
  row: SignedDeviceRow;
  me: OwnNumbers;
  users: UserRow[];
  devices: (DeviceRow & { addresses?: string[] })[];
  removed: DeviceRemoval[];
  phone?: { deviceId: string };
  /** The name of the device at which somebody said yes: this one's request may have waited on another. */
  acceptedAt?: string;
}

/** A browser is signed in, and gets neither the company's key nor its lists. */
export interface BrowserAnswer extends Pick<CompanyAnswer, 'v' | 'me'> {
  company: { name: string };
  phone: { deviceId: string; token: string };
}

/** `isShort`: it has to pass through the relay, whose answers are small. The newcomer hears of the others by sync. */
export function buildCompanyAnswer(
  services: Pick<Services, 'numbers' | 'pcs' | 'security' | 'sync'>,
  island: CompanyIsland,
  { publicKey, companyName, isShort = false }: { publicKey: string; companyName: string; isShort?: boolean },
): CompanyAnswer {
  const { numbers, pcs, security, sync } = services;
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
  const told = numbers.users().filter(({ n, role }) => !isShort || needed.has(n) || role === 'ceo');
  const peer = { id: device.ref, device: device.n, user: device.user };
  // From the first word on, it hears of agents by name as with every later list.
  const { users } = sync.gates.lists?.({ users: told, devices: [] }, peer) ?? { users: told };
  const answer: CompanyAnswer = {
    v: 1,
    company: { key, name: companyName.slice(0, maxNameChars), security: security.current().mode },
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
  return fits ? answer : buildCompanyAnswer(services, island, { publicKey, companyName, isShort: true });
}
