import { isErrorCode, OstrelError } from '../../../../common/errors.ts';
import { asObject, asText, tryParseJson } from '../../../../common/json.ts';
import { LineSplitter } from '../../../../common/text/line-splitter.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import type { DesktopBroker } from '../broker/desktop-broker.ts';

const ops = ['signin_status', 'signin_store', 'signin_clear', 'signin_options', 'signin_handled'] as const;
export type SignInOp = (typeof ops)[number];

const answerMs = 20_000;
let lastId = 0;

/** One question to the broker about signing in, on a connection of its own. */
export async function askSignIn(
  broker: Pick<DesktopBroker, 'connect'>,
  op: SignInOp,
  args: object = {},
  timeoutMs = answerMs,
): Promise<unknown> {
  if (!ops.includes(op)) throw new OstrelError('bad_request', `Unknown broker op ${op}.`);
  const { child, exited, release } = broker.connect();
  const id = ++lastId;
  const lines = new LineSplitter();
  let timer: unknown;
  try {
    return await new Promise((resolve, reject) => {
      timer = unrefTimers.set(
        () => reject(new OstrelError('timeout', 'The desktop broker did not answer.')),
        timeoutMs,
      );
      void exited.then(() => reject(new OstrelError('unavailable', 'The desktop broker closed the connection.')));
      child.stdout?.setEncoding('utf8').on('data', (text: string) => {
        for (const line of lines.take(text)) {
          if (!line.trim()) continue;
          const said = tryParseJson(line);
          if (said === undefined) {
            reject(new OstrelError('internal', 'The desktop broker sent an unreadable line.'));
            return;
          }
          const { ready, id: answered, ok, result, error } = asObject(said);
          if (ready === true) child.stdin?.write(`${JSON.stringify({ id, op, args })}\n`);
          else if (answered === id && ok === true) resolve(result);
          else if (answered === id) reject(refusal(asObject(error)));
        }
      });
    });
  } finally {
    unrefTimers.clear(timer);
    void release().catch(() => {});
  }
}

/** Its own code goes along, since only some of them are ours. */
function refusal({ code, message }: Record<string, unknown>): OstrelError {
  const known = isErrorCode(code) ? code : code === 'wrong_password' ? 'forbidden' : 'internal';
  return new OstrelError(known, asText(message) || 'The desktop broker refused.', { details: { code } });
}
