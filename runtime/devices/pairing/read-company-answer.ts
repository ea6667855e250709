import { OstrelError } from '../../../common/errors.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import type { OwnNumbers } from '../../../common/records/numbers.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { readGrant } from '../company/company-key.ts';
import {
  type DeviceRow,
  readDeviceCert,
  readDeviceRow,
  readSignedRow,
  readUserRow,
  type SignedDeviceRow,
  type UserRow,
} from '../company/signed-formats.ts';
import { type DeviceInfo, peerAddresses } from '../mesh/device-info.ts';

const maxNameChars = 80;
const maxListed = 10_000;

/** What a company gives a device that joins, once all of it holds. */
export interface ReadAnswer {
  me: OwnNumbers;
  /** The person whose device this one becomes. */
  person: string;
  /** The number of whoever's device accepted it. */
  by: number;
  /** Whose that is, and at which one somebody said so. */
  owner: string;
  acceptedAt: string;
  company: { name: string; key: unknown; isSecure: boolean };
  row: SignedDeviceRow;
  users: UserRow[];
  devices: { device: DeviceRow; addresses: string[] }[];
  removed: JsonObject;
}

/** `self` is the device that joins, `from` the one that accepted it. */
export function readCompanyAnswer(value: unknown, from: DeviceInfo, self: { key: string; id?: string }): ReadAnswer {
  const answer = asObject(value);
  const company = asObject(answer.company);
  const companyKey = asText(asObject(company.key).pub);
  const cert = readDeviceCert(answer.cert, self.key);
  if (cert?.company !== companyKey) refuse('the certificate is not for this device');
  const row = readSignedRow(answer.row);
  const isOurs = row?.device.key === self.key && row.device.ref === self.id;
  if (row?.by !== from.pub || !isOurs) refuse('the device row is not signed by the device that accepted');
  const me = { user: cert.user, device: cert.device };
  const told = asObject(answer.me);
  const agree = [told.user, row.device.user].every((n) => n === me.user);
  if (!agree || [told.device, row.device.n].some((n) => n !== me.device)) refuse('the numbers differ');
  const users = asObjects(answer.users)
    .slice(0, maxListed)
    .flatMap((user) => readUserRow(user) ?? []);
  const devices = asObjects(answer.devices)
    .slice(0, maxListed)
    .flatMap((each) => {
      const device = readDeviceRow(each);
      return device ? { device, addresses: peerAddresses(each.addresses) } : [];
    });
  const accepting = devices.find(({ device }) => device.key === from.pub)?.device;
  if (!accepting) refuse('the device that accepted is not in its own list');
  if (readGrant(company.key)?.pub !== companyKey) refuse('the company key does not open');
  const nameOf = (user: number) => users.find(({ n }) => n === user)?.name ?? '';
  const name = firstChars(asText(company.name).trim(), maxNameChars);
  return {
    me,
    person: nameOf(me.user),
    by: accepting.user,
    owner: nameOf(accepting.user),
    acceptedAt: asText(answer.acceptedAt),
    company: { name, key: company.key, isSecure: company.security === 'secure' },
    row,
    users,
    devices,
    removed: answer,
  };
}

function refuse(reason: string): never {
  throw new OstrelError('forbidden', `The company's answer does not hold: ${reason}.`);
}
