import { guarded, guardedAsync } from '../../machine/log/log.ts';
import { startAccounts } from '../models/accounts/start-accounts.ts';
import type { Services } from '../services.ts';
import type { NetworkParts } from './build-network.ts';

/**
 * All that works, sends or answers for the company by itself. A PC that was removed has none of it: it would do again what
 * the others do, and answer in the company's name. Its person reads and exports what is there.
 */
export async function beginWork(services: Services, network: NetworkParts): Promise<void> {
  const { apps, bus, log, workStop } = services;
  // They are there before all else, for the prompts; here they would go on in the company's accounts and mailboxes.
  if (workStop.isRemoved) return apps.stop();
  const unsubscribe = bus.on('work.state', ({ removed }) => {
    if (!removed) return;
    unsubscribe();
    void guardedAsync(log, 'a removed PC goes on', () => endWork(services, network));
  });
  await network.devices.start();
  void services.phoneUse.start();
  services.scheduler.start();
  network.bridges.start();
  guarded(log, 'calendar part did not start', () => services.calendarSources.start());
  void startAccounts(services).then(() =>
    guardedAsync(log, 'initial catalog refresh failed', () => services.catalog.refresh()),
  );
}

async function endWork(services: Services, network: NetworkParts): Promise<void> {
  services.devices.close();
  services.calls.log.leaveAll();
  services.calendarSources.stop();
  services.accounts.monitor.stop();
  services.relogin.stop();
  await Promise.all([
    services.apps.stop(),
    services.scheduler.stop(),
    network.bridges.stop(),
    network.devices.stop(),
    services.phoneUse.stop(),
  ]);
}
