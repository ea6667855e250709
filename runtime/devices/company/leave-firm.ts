import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

type Needs = Pick<Services, 'pcs' | 'devices' | 'workStop'>;

/** On a member's PC: it has no more to do with the company, which hears of that at once or as soon as it can be reached. */
export async function leaveFirm(services: Needs & Pick<Services, 'sync' | 'log'>): Promise<void> {
  const { sync, log } = services;
  const handOver = async () => {
    await sync.moves.handOverAll();
    await sync.links.flush();
  };
  if (inReach(services).length > 0) await guardedAsync(log, 'the company may lack the last changes', handOver);
  await services.workStop.remove({ byPerson: true, isUntold: !(await tellCompany(services)) });
}

/** After it left while none of the company's PCs could be reached: resolves once one of them has heard of it. */
export async function untilToldCompany(services: Needs & Pick<Services, 'bus'>): Promise<void> {
  const { bus, workStop } = services;
  while (workStop.isUntold) {
    const change = aDeviceChanges(bus);
    if (await tellCompany(services)) await workStop.remove();
    else await change;
  }
}

/** Resolves once another of the company's PCs can be reached, and at once where there is none. */
export async function untilMet({ pcs, devices, bus }: Pick<Services, 'pcs' | 'devices' | 'bus'>): Promise<void> {
  const isAlone = () => {
    const others = pcs.linked();
    return others.length > 0 && !others.some(({ id }) => devices.isOnline(id));
  };
  while (isAlone()) await aDeviceChanges(bus);
}

function aDeviceChanges(bus: Services['bus']): Promise<void> {
  return new Promise((resolve) => {
    const unsubscribe = bus.on('device.upserted', () => {
      unsubscribe();
      resolve();
    });
  });
}

/** Says whether any of its PCs has heard it. */
async function tellCompany(services: Needs): Promise<boolean> {
  const told = inReach(services).map(({ id }) => services.devices.call(id, 'device.bye', { reason: 'left' }));
  return Promise.any(told).then(
    () => true,
    () => false,
  );
}

function inReach({ pcs, devices }: Needs) {
  return pcs.ofCompany().filter(({ id }) => devices.isOnline(id));
}
