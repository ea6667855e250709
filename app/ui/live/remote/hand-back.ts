import { rpc } from '../../foundation/link/rpc.ts';
import { finishInputs } from './input-queue.ts';
import { pageSeat } from './page-seat.ts';

/** Gives an agent its browser back, which any input but a passing pointer takes over. Unless `wake` is false, it is told to go on. */
export async function handBackBrowser(agentId: string, wake?: false): Promise<void> {
  await finishInputs(agentId);
  await rpc.call('browser.takeover', { agentId, on: false, seat: pageSeat, ...(wake === false && { wake }) });
}
