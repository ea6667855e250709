import { useEffect } from 'preact/hooks';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { liveRuns } from '../../../data/organisation.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';

/** By account id, how many turns run on it now. */
export function useRunningAccounts(): Record<string, number> {
  const { data = {}, reload } = useLoad(
    async () => (canCall('accounts.running') ? rpc.call('accounts.running') : {}),
    [],
  );
  const runs = liveRuns.value.map(({ runId, engine, model }) => `${runId} ${engine} ${model}`).join();
  useEffect(() => void reload(), [runs]);
  return data;
}
