import { attempt } from '../../../common/attempt.ts';
import { retold, type ToldText } from '../../../common/browser/told-text.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { OpenTab } from '../guard/open-tab.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';
import { SideError } from '../session/side-error.ts';
import { requireAnswering } from './dialog-error.ts';
import { learnHidden } from './hidden-fields.ts';

const longest = 24_000;
const runMs = 5000;
const answerMs = 8000;
const objectGroup = 'ot-side-eval';
const secretThere =
  'This page has a password or another secret in it, so no script runs here until it is loaded anew. Read it with find or snapshot.';

/** The result of a script in the page's own world, as a text. */
export async function evaluateExpression(open: OpenTab, expression: string): Promise<ToldText> {
  requireAnswering(open);
  const { tab } = open;
  const { cdp, hidden } = tab;
  // A script could spell it in any way, so that no masking would know it.
  if (await learnHidden(cdp, hidden)) throw new SideError(secretThere);
  const options = { awaitPromise: true, userGesture: false, replMode: true, timeout: runMs, objectGroup };
  const given = await cdp.send('Runtime.evaluate', { expression, ...options }, answerMs);
  // Like a console, the browser itself awaits only what the expression does.
  const { subtype, objectId: promiseObjectId } = asObject(given.result);
  const isPromise = subtype === 'promise' && given.exceptionDetails === undefined;
  const answer = isPromise ? await cdp.send('Runtime.awaitPromise', { promiseObjectId }, answerMs) : given;
  const result = await wholeValue(cdp, asObject(answer.result));
  void cdp.raw('Runtime.releaseObjectGroup', { objectGroup }).catch(() => {});
  // The script may have read what the person typed meanwhile.
  await tab.refreshHidden();
  if (answer.exceptionDetails !== undefined) {
    throw new SideError(`The expression threw: ${firstChars(open.text(thrownText(answer)), 1000)}`);
  }
  const cut = (text: string) => (text.length > longest ? `${firstChars(text, longest - 40)}\n… (cut)` : text);
  return retold(cut, open.text(resultText(result)));
}

/** An element or a function can't leave the page: the browser describes it. */
async function wholeValue(cdp: DevtoolsSession, result: JsonObject): Promise<JsonObject> {
  const { type, subtype, objectId } = result;
  if (type !== 'object' || !objectId || subtype === 'node') return result;
  const options = { objectId, functionDeclaration: 'function () { return this; }', returnByValue: true };
  const asked = cdp.send('Runtime.callFunctionOn', options, answerMs);
  const whole = await asked.then(
    (answer) => asObject(answer.result),
    (error: unknown) => {
      if (error instanceof SideError) throw error;
      return result;
    },
  );
  return whole.value === undefined ? result : whole;
}

function thrownText({ exceptionDetails }: JsonObject): string {
  const { exception, text } = asObject(exceptionDetails);
  const details = asText(asObject(exception).description) || asText(text) || 'error';
  return details.split('\n').slice(0, 4).join('\n');
}

function resultText({ unserializableValue, value, description, type }: JsonObject): string {
  if (typeof unserializableValue === 'string') return unserializableValue;
  if (value !== undefined) return attempt(() => JSON.stringify(value, null, 1)) ?? String(value);
  return asText(description) || asText(type) || 'undefined';
}
