import type { Services } from '../../services.ts';
import { keptByDevice } from '../../storage/sync-units/kept-by-device.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { isSharedAmongOwn } from './own-devices.ts';
import type { Seat } from './seat.ts';

const namespace = keptByDevice.agents;

/** An agent's home project and browser go to each PC on which it is at home from now on. */
export async function bringAgentHome(
  services: Pick<Services, 'clock' | 'db' | 'kv' | 'pcs' | 'sync' | 'agents'>,
  seats: [Seat, Seat],
  peer: SyncPeer,
): Promise<void> {
  for (const { id } of services.agents.list()) {
    const isAtHome = isSharedAmongOwn(services, { k: 'browser', id }, seats, peer);
    await bringOnce(services, peer, `home/${id}`, isAtHome, () => [
      ...keysUnder(services, 'home', `${id}:`),
      ...keysUnder(services, 'home', `${id}@`),
      { k: 'browser', id },
    ]);
  }
}

/** What an agent did for the member goes along to their PC. */
export async function bringRecord(
  services: Pick<Services, 'clock' | 'db' | 'kv' | 'sync' | 'agents'>,
  peer: SyncPeer,
): Promise<void> {
  for (const { id, deviceId } of services.agents.list())
    await bringOnce(services, peer, `record/${id}`, deviceId === peer.id, () =>
      keysUnder(services, 'record', `${id}/`),
    );
}

type Key = { k: string; id: string };

async function bringOnce(
  { kv, clock, sync }: Pick<Services, 'clock' | 'kv' | 'sync'>,
  { id: deviceId, device }: SyncPeer,
  what: string,
  belongs: boolean,
  keys: () => Key[],
): Promise<void> {
  const mark = `${device}/${what}`;
  if (!belongs) {
    if (kv.has(namespace, mark)) kv.delete(namespace, mark);
    return;
  }
  if (kv.has(namespace, mark)) return;
  // The PC takes nothing of it before it has heard that the agent is at home there.
  await sync.links.flush();
  if (await sync.links.send(deviceId, keys())) kv.set(namespace, mark, true, clock.now());
}

function keysUnder({ db }: Pick<Services, 'db'>, kind: string, prefix: string): Key[] {
  const sql = `SELECT kind AS k, key AS id FROM sync_units
    WHERE kind = :kind AND key >= :prefix AND key < :prefix || x'ff' AND gone = 0`;
  return db.all(sql, { kind, prefix });
}
