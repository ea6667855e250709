import { humanId } from '../../common/ids.ts';
import type { DeviceEntry, NumbersLists, UserEntry } from '../../common/records/numbers.ts';
import { cutText } from '../../common/text/cut-text.ts';
import type { Services } from '../services.ts';
import type { Reader } from '../visibility/readers.ts';

const maxUsers = 16;
const maxDevices = 10;

/** Tells an agent who the numbers in ids are, as far as its readers see them. Devices are the owner's matter. */
export function legendFor(
  { numbers, people, agents }: Pick<Services, 'numbers' | 'people' | 'agents'>,
  reader: Reader,
  hasTool?: (name: string) => boolean,
): string {
  const isShown = ({ ref }: UserEntry) => {
    if (reader.isOwner || ref === humanId) return true;
    const [person, agent] = [people.get(ref), agents.get(ref)];
    return person ? reader.seesPerson(person) : agent !== undefined && reader.seesAgent(agent);
  };
  const devices = reader.isOwner ? numbers.devices() : [];
  return legendOf({ users: numbers.users().filter(isShown), devices }, numbers.self()?.device, hasTool);
}

export function legendOf(
  { users, devices }: NumbersLists,
  ownDevice: number | undefined,
  hasTool = (_: string) => true,
): string {
  const active = users.filter((user) => user.status === 'active');
  if (active.length === 0 && devices.length === 0) return '';
  const ceo = active.find((user) => user.role === 'ceo' && user.kind === 'human');

  const deviceLabel = (device: DeviceEntry) => {
    const owner = active.find((user) => user.n === device.user && user !== ceo);
    return label(device, [
      device.n === ownDevice && 'this device',
      device.kind !== 'pc' && device.kind,
      owner && `of ${cutText(owner.name, 24)}`,
      device.commOnly && 'communication only',
    ]);
  };

  const lines = [`Users: ${listed(active.map(userLabel), maxUsers, ['people.list', 'agents.list'].filter(hasTool))}`];
  if (devices.length > 0)
    lines.push(`Devices: ${listed(devices.map(deviceLabel), maxDevices, ['devices.list'].filter(hasTool))}`);
  return lines.join('\n');
}

function userLabel(user: UserEntry): string {
  const standing = user.kind === 'ai' ? 'AI' : user.role === 'ceo' && user.title !== 'CEO' && 'CEO';
  return label(user, [standing, user.title && cutText(user.title, 30)]);
}

function label({ n, name }: UserEntry | DeviceEntry, tags: (string | false | undefined)[]): string {
  const shown = tags.filter(Boolean).join(', ');
  return `${n} ${cutText(name, 40)}${shown && ` (${shown})`}`;
}

function listed(labels: string[], max: number, tools: string[]): string {
  const where = tools.length > 0 ? ` (${tools.join(', ')})` : '';
  const more = labels.length > max ? [`+${labels.length - max} more${where}`] : [];
  return [...labels.slice(0, max), ...more].join(' · ');
}
