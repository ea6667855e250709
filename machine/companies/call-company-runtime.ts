import type { JsonObject } from '../../common/json.ts';
import { isPlainObject } from '../../common/json.ts';
import { secondMs } from '../../common/time/durations.ts';
import { runningCompany } from './running-company.ts';

const usualMs = 10 * secondMs;

/** One call into another company of this PC. Says whether it was done. */
export async function callCompanyRuntime(folder: string, method: string, params?: object): Promise<boolean> {
  const answer = await askCompanyRuntime(folder, method, params);
  return answer !== undefined && 'result' in answer;
}

/** What it answers: a result or an error. Nothing when it does not run, or ends over the call. */
export async function askCompanyRuntime(
  folder: string,
  method: string,
  params?: object,
  answerMs = usualMs,
): Promise<JsonObject | undefined> {
  const launch = runningCompany(folder);
  if (!launch) return undefined;
  try {
    const response = await fetch(`http://127.0.0.1:${launch.port}/rpc`, {
      method: 'POST',
      headers: { authorization: `Bearer ${launch.token}`, 'content-type': 'application/json', connection: 'close' },
      body: JSON.stringify({ id: 1, method, params }),
      signal: AbortSignal.timeout(answerMs),
      redirect: 'error',
    });
    const answer: unknown = await response.json();
    return isPlainObject(answer) ? answer : undefined;
  } catch {
    return undefined;
  }
}
