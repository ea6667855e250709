import { isPlainObject, type JsonObject } from '../../common/json.ts';
import { secondMs } from '../../common/time/durations.ts';
import { runningCompany } from './running-company.ts';

/**
 * What another company of this PC answers to one call: a result or an error. Nothing when it does not run, ends over the call
 * or is not done in time. For what a person may be asked there first, the runtime has `callCompany`, which waits.
 */
export async function askCompany(
  folder: string,
  method: string,
  params?: object,
  answerMs = 10 * secondMs,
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
