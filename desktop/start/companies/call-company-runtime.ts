import { isPlainObject } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { runningCompany } from '../../../machine/companies/runtime-json.ts';

const answerMs = 10 * secondMs;

/** One call into another company of this PC. Says whether it was done. */
export async function callCompanyRuntime(folder: string, method: string, params?: object): Promise<boolean> {
  const launch = runningCompany(folder);
  if (!launch) return false;
  try {
    const response = await fetch(`http://127.0.0.1:${launch.port}/rpc`, {
      method: 'POST',
      headers: { authorization: `Bearer ${launch.token}`, 'content-type': 'application/json', connection: 'close' },
      body: JSON.stringify({ id: 1, method, params }),
      signal: AbortSignal.timeout(answerMs),
      redirect: 'error',
    });
    const answer: unknown = await response.json();
    return response.status === 200 && isPlainObject(answer) && 'result' in answer;
  } catch {
    return false;
  }
}
