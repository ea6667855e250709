import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ModelServer } from '../../../fakes/model-server/model-server.ts';
import type { RuntimeProcess } from '../../support/runtime-process.ts';
import type { Peer } from './peer.ts';

/** Sets the peer up in the empty home of the runtime on `data`, and gives that runtime's environment. */
export function peerEnvironment(peer: Peer, data: string, model: ModelServer): Record<string, string> {
  const home = join(data, '.home');
  const [bin, temp] = [join(home, 'bin'), join(home, 'tmp')];
  for (const folder of [bin, temp]) mkdirSync(folder, { recursive: true });
  symlinkSync(process.execPath, join(bin, 'node'));
  return { PATH: `${bin}:/usr/bin:/bin`, TMPDIR: temp, ...peer.setUp({ home, bin }, model) };
}

/** Makes the login that the runtime finds on the machine an account, and waits until its models are listed. */
export async function connectPeer(peer: Peer, runtime: Pick<RuntimeProcess, 'call'>): Promise<string> {
  const { id } = await runtime.call('accounts.add', { provider: peer.provider, detected: true });
  for (let tries = 0; tries < 600; tries++) {
    const models = await runtime.call('models.list');
    if (models.some(({ available, accounts }) => available && accounts.includes(id))) {
      await peer.prepare?.(runtime, id);
      return id;
    }
    await sleep(250);
  }
  throw new Error(`No model was listed: ${JSON.stringify(await runtime.call('accounts.list'))}`);
}
