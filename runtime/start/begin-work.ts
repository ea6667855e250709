import { guarded, guardedAsync } from '../../machine/log/log.ts';
import { untilToldCompany } from '../devices/company/leave-firm.ts';
import { startAccounts } from '../models/accounts/start-accounts.ts';
import type { Services } from '../services.ts';
import { leaveCompanysPart } from '../sync/members/companys-part.ts';
import type { NetworkParts } from './build-network.ts';

/**
 * All that works, sends or answers for the company by itself. A PC that was removed has none of it: it would do again what
 * the others do, and answer in the company's name. Its person reads and exports what is there. On a member's PC, their own
 * agents and services go on, without the company's.
 */
export async function beginWork(services: Services, network: NetworkParts): Promise<void> {
  const { apps, bus, log, workStop } = services;
  // They are there before all else, for the prompts; here they would go on in the company's accounts and mailboxes.
  if (workStop.isClosed) {
    network.devices.awaitReturn();
    return apps.stop();
  }
  if (workStop.isRemoved) {
    leaveCompanysPart(services);
    if (workStop.isUntold) {
      await network.devices.start();
      void guardedAsync(log, 'links of a PC that left not ended', () => endLinks(services, network));
    }
  } else {
    const unsubscribe = bus.on('work.state', ({ removed, left }) => {
      if (!removed && !left) return;
      unsubscribe();
      const end = removed ? endWork : leaveCompany;
      void guardedAsync(log, 'a removed PC goes on', () => end(services, network));
    });
    await network.devices.start();
  }
  void services.phoneUse.start();
  speakOnceMeant(services, network);
  guarded(log, 'calendar part did not start', () => services.calendarSources.start());
  guarded(log, 'stopped connections not followed', () => network.stopped.start());
  void startAccounts(services).then(async () => {
    await guardedAsync(log, 'initial catalog refresh failed', () => services.catalog.refresh());
    // Before, no model could check them.
    guarded(log, 'cut-off checks of results not taken up', () => services.tasks.verifier.resume());
  });
}

/** A copy of a company would send a second time what that one sends, and take away what is written to its bots. */
export function speakOnceMeant(
  { bus, scheduler, workStop }: Services,
  { bridges }: Pick<NetworkParts, 'bridges'>,
): void {
  const speak = () => {
    scheduler.start();
    bridges.start();
  };
  if (!workStop.isCopy) {
    speak();
    return;
  }
  const unsubscribe = bus.on('work.state', () => {
    if (workStop.isCopy) return;
    unsubscribe();
    speak();
  });
}

async function leaveCompany(services: Services, network: NetworkParts): Promise<void> {
  const { devices, calls, workStop } = services;
  if (!workStop.isUntold) devices.close();
  calls.log.leaveAll();
  if (!workStop.isClosed) leaveCompanysPart(services);
  await endLinks(services, network);
}

async function endLinks(services: Services, network: NetworkParts): Promise<void> {
  await untilToldCompany(services);
  services.devices.close();
  await network.devices.stop();
}

async function endWork(services: Services, network: NetworkParts): Promise<void> {
  services.calendarSources.stop();
  services.accounts.monitor.stop();
  network.stopped.stop();
  await Promise.all([
    leaveCompany(services, network),
    services.apps.stop(),
    services.scheduler.stop(),
    network.bridges.stop(),
    services.phoneUse.stop(),
  ]);
  network.devices.awaitReturn();
}
