import { setTimeout as sleep } from 'node:timers/promises';
import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import type { Device } from '../../../common/records/device.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { KeepAlive } from '../keep-alive.ts';
import { PeerRpc } from '../link/peer-rpc.ts';
import { peerAddresses } from '../mesh/device-info.ts';
import { dialPc } from '../mesh/dial-pc.ts';
import type { CompanyIsland } from './company-island.ts';
import { ownRemoval } from './own-removal.ts';
import type { DeviceRemoval } from './signed-formats.ts';

const answerMs = 10 * secondMs;
/** The page may ask for a new Company ID right after it has removed a device. */
const newIdMs = 3 * secondMs;

/**
 * A CEO's PC that was removed asks the others now and then whether that holds: whoever had removed it may be out, and the
 * person may have said there that they still have this one. It tells them by which word it was removed, for they may not have
 * heard of it, and says and answers nothing else.
 */
export async function askWhetherBack(
  services: Pick<Services, 'clock' | 'log' | 'host' | 'identity' | 'kv' | 'pcs' | 'workStop'>,
  island: CompanyIsland,
  signal: AbortSignal,
): Promise<void> {
  const { workStop, pcs, log } = services;
  for (let attempt = 1; workStop.isClosed; attempt++) {
    await sleep(backoffDelay(attempt, backoffTable.removed), undefined, { ref: false, signal }).catch(() => {});
    const removal = signal.aborted ? undefined : ownRemoval(services);
    if (!removal) return;
    const others = pcs.store.list({ kinds: ['pc'], includeRevoked: true }).filter(({ self, publicKey = '' }) => {
      return !self && publicKey !== removal.by && island.mayTakeBack(publicKey);
    });
    for (const pc of others) {
      const isBack = await staysAt(services, island, pc, removal).catch(() => false);
      if (!isBack || signal.aborted) continue;
      log.info('back in the company: whoever had removed this PC is out', { deviceId: pc.id });
      workStop.forgetRemoval();
      await restartToGoOn(services);
      return;
    }
  }
}

/** All that works for the company begins with the runtime. */
async function restartToGoOn({ host, log }: Pick<Services, 'log' | 'host'>): Promise<void> {
  await guardedAsync(log, 'not restarted', async () => host.restart?.());
}

/** The person has removed the device here that had removed this PC, which had the last word over it. */
export function goOnAfterRemoval(services: Pick<Services, 'log' | 'host' | 'workStop'>): void {
  services.log.info('back in the company: its person has removed whoever had removed this PC');
  services.workStop.forgetRemoval();
  unrefTimers.set(() => void restartToGoOn(services), newIdMs);
}

async function staysAt(
  { identity, pcs, clock, log }: Pick<Services, 'clock' | 'log' | 'identity' | 'pcs'>,
  island: CompanyIsland,
  device: Device,
  removal: DeviceRemoval,
): Promise<boolean> {
  const { deviceId, publicKey } = identity;
  const keepAlive = new KeepAlive(clock);
  try {
    const channel = await dialPc({
      device,
      keepAlive,
      log,
      now: clock.now(),
      isLinked: () => false,
      signer: { deviceId, publicKey, sign: (data) => identity.sign(data) },
      ownAddresses: peerAddresses(pcs.self()?.addresses),
      // It then has that PC's person asked.
      removed() {},
    });
    if (!channel) return false;
    const rpc = new PeerRpc(channel, () => undefined);
    const answer = rpc.call('company.state', { removed: [removal] }, { timeoutMs: answerMs });
    return await answer.then((given) => island.heardStaying(given, device.publicKey ?? '')).finally(() => rpc.stop());
  } finally {
    keepAlive.stop();
  }
}
