import { dropUndefined } from '../../../common/columns.ts';
import type { Services } from '../../services.ts';
import { listPhones, type ReachablePhone } from '../phones/list-phones.ts';

/** The phones that agents can reach, for `devices.list`. */
export function listedPhones(services: Services) {
  const phones = listPhones(services);
  if (phones.length === 0) return {};
  const { pcs, devices, clock } = services;
  const here = pcs.self()?.name ?? 'this PC';
  return {
    phones: phones.map(({ id, name, via, use, pc = here }) => {
      const row = via === 'app' ? pcs.store.get(id) : undefined;
      return dropUndefined({
        n: row?.n,
        serial: row ? undefined : id,
        name,
        via: via === 'app' ? 'Tamsel app' : 'ADB',
        commOnly: row?.commOnly,
        pc,
        phoneUse: use && phoneUse(use),
        link: row && devices.samples.read(id, clock.now()),
      });
    }),
    phoneNote: `phone.* works on these phones: without serial on the Tamsel app phone, another one with its serial; a phone on a PC other than ${here} with device: that PC.`,
  };
}

function phoneUse(use: NonNullable<ReachablePhone['use']>): string {
  return use === 'away' ? 'not connected right now' : use;
}
