import { attempt } from '../../../common/attempt.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { SideError } from '../session/side-error.ts';
import type { SideTab } from '../session/side-tab.ts';
import { refuseDialog } from './dialog-error.ts';
import { learnHidden } from './hidden-fields.ts';

const longest = 24_000;
const runMs = 5000;
const answerMs = 8000;
const objectGroup = 'ot-side-eval';
const secretThere =
  'This page has a password or another secret in it, so no script runs here until it is loaded anew. Read it with find or snapshot.';

/** The result of a script in the page's own world, as a text. */
export async function evaluateExpression(tab: SideTab, expression: string): Promise<string> {
  refuseDialog(tab);
  const { cdp, hidden } = tab;
  // A script could spell it in any way, so that no masking would know it.
  if (await learnHidden(cdp, hidden)) throw new SideError(secretThere);
  const run = (returnByValue: boolean) => {
    const options = { awaitPromise: true, userGesture: false, replMode: true, timeout: runMs, objectGroup };
    return cdp.send('Runtime.evaluate', { expression, returnByValue, ...options }, answerMs);
  };
  const answer = await run(true).catch((error: unknown) => {
    if (error instanceof SideError) throw error;
    // An element, for one, can't be given by value.
    return run(false);
  });
  void cdp.raw('Runtime.releaseObjectGroup', { objectGroup }).catch(() => {});
  // The script may have read what the person typed meanwhile.
  await tab.refreshHidden();
  const shown = (text: string) => hidden.redact(text, cdp.mainUrl);
  if (answer.exceptionDetails !== undefined) {
    throw new SideError(`The expression threw: ${firstChars(shown(thrownText(answer)), 1000)}`);
  }
  const text = shown(resultText(asObject(answer.result)));
  return text.length > longest ? `${firstChars(text, longest - 40)}\n… (cut)` : text;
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
