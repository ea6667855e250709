import { expect, onTestFinished } from 'vitest';
import type { Run } from '../../../common/records/run.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { testModelServer } from '../../support/test-model-server.ts';
import { talk } from '../../turns/talk.ts';
import { connectPeer, peerEnvironment } from './connect-peer.ts';
import type { Peer } from './peer.ts';
import { killAll, processesIn } from './processes-in.ts';

/** Real programs start slowly, the more so side by side. */
export const patiently = { timeout: 180_000, interval: 250 };

/** The built runtime whose only account is the real program, with the test playing the model behind it. */
export async function talkToPeer(peer: Peer, more: Record<string, string> = {}) {
  const model = await testModelServer(peer.server);
  const data = tempFolder();
  onTestFinished(() => killAll(processesIn(data)));
  const env = { ...peerEnvironment(peer, data, model), ...more };

  async function start() {
    const company = await talk({ data, env, fake: false });
    const statuses = async () => (await company.runs()).map(({ status }) => status);
    return {
      ...company,
      model,
      runsAre: (...wanted: Run['status'][]) => expect.poll(statuses, patiently).toEqual(wanted),
      answered: (text: string) =>
        expect
          .poll(async () => (await company.answers()).map(({ body }) => body).join('\n'), patiently)
          .toContain(text),
      /** All that the runtime has started and that still runs. */
      programs: () => processesIn(data).filter(({ pid }) => pid !== company.runtime.child.pid),
    };
  }

  const company = await start();
  const accountId = await connectPeer(peer, company.page);
  return {
    ...company,
    accountId,
    account: async () => (await company.page.call('accounts.list')).find(({ id }) => id === accountId)!,
    /** Stops the runtime in good order and gives the one that follows it. */
    restart: () => company.runtime.stop().then(start),
  };
}
