import { OstrelError } from '../../../common/errors.ts';
import type { Person } from '../../../common/records/person.ts';
import type { Services } from '../../services.ts';
import { keepsCompany } from '../../sync/members/seat.ts';
import type { CompanyIsland } from './company-island.ts';
import { removeDevices } from './remove-devices.ts';
import { tellWhomTheyLetIn } from './tell-of-new-device.ts';

/**
 * What is to follow once somebody who leads is made a member. The PCs that they brought in as a CEO's hold all of the company,
 * which can't become a member's things: those leave it, and their person joins anew with them.
 */
export function endOfLeading(
  services: Pick<Services, 'db' | 'kv' | 'numbers' | 'pcs' | 'notifications' | 'accounts' | 'people'>,
  island: Pick<CompanyIsland, 'remove'>,
  { id }: Pick<Person, 'id'>,
): (person: Person) => Promise<void> {
  const { db, numbers, notifications } = services;
  const user = numbers.userOf(id)?.n;
  const pcs = numbers.devices().filter((device) => device.user === user && keepsCompany(db, device.n));
  if (pcs.some(({ n }) => n === numbers.self()?.device)) {
    const text = 'This PC holds all of the company as a CEO’s. Take the role away on a PC of another CEO.';
    throw new OstrelError('conflict', text);
  }
  return async (person) => {
    tellWhomTheyLetIn(services, person);
    if (pcs.length === 0) return;
    const refs = pcs.map(({ ref }) => ref);
    const names = pcs.map(({ name }) => name).join(' and ');
    const removing = removeDevices(services, island, refs);
    notifications.notify('this PC', {
      kind: 'important',
      title: `${person.name} no longer leads, and ${names} left the company`,
      body: `All of the company lies there, also private chats and passwords: it stays readable, so change what matters. To go on as a member, ${person.name} adds the company there in the menu at their picture.`,
      route: '#/settings/devices',
    });
    await removing;
  };
}
