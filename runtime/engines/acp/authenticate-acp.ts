import type { Account } from '../../../common/records/account.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { AcpProcesses } from './acp-processes.ts';
import type { AcpAgent } from './connection/acp-agent.ts';
import { isAcpError } from './connection/acp-errors.ts';
import { acpAgentSpec } from './launch/acp-agents.ts';

export const acpSignInMinutes = 5;

/** Has the agent sign in by the given method, else by its first. Throws the agent's refusal. */
export async function authenticateAcp(
  processes: AcpProcesses,
  account: Account,
  methodId?: string,
): Promise<boolean | 'timeout'> {
  const waitMs = acpSignInMinutes * minuteMs;
  let apart: AcpAgent | undefined;
  try {
    if (acpAgentSpec(account.provider)?.ownSignIn) apart = await processes.forSignIn(account, waitMs);
    const agent = apart ?? (await processes.get(account));
    const method = agent.info.authMethods.find(({ id }) => id === (methodId ?? id));
    if (!method) return false;
    agent.mayOpenBrowser();
    await agent.holding(() => agent.conn.request('authenticate', { methodId: method.id }, waitMs));
    return true;
  } catch (error) {
    if (isAcpError(error, 'remote') && error.message) throw error;
    return isAcpError(error, 'timeout') && 'timeout';
  } finally {
    await apart?.dispose();
  }
}
