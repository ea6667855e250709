import type { ElementTarget } from '../../../common/browser/element-target.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { firstChars, firstLine } from '../../../common/text/cut-text.ts';
import { goneError, targetName } from './resolve-target.ts';

const staleRef =
  /invalid frame in aria-ref|aria-ref.*(not found|stale|unknown)|no element.*ref|ref .*(not found|does not match)|not attached to the dom/i;
const timeoutReasons: [RegExp, string][] = [
  [/not visible/i, 'it is not visible'],
  [/not enabled/i, 'it is disabled'],
  [/not editable/i, 'it is not editable'],
  [/element is inert/i, 'it is blocked, as by a dialog that is open'],
  [/waiting for (locator|getBy)(?![\s\S]*locator resolved to)/i, 'it was not found'],
];

/** A failure of the driver in words that tell an agent what to do next. */
export function actionError(error: unknown, target?: ElementTarget): OstrelError {
  if (error instanceof OstrelError) return error;
  // The driver colours its messages for a terminal.
  const message = errorText(error).replace(/\u001b\[\d*(;\d+)*m/g, '');
  const name = targetName(target);
  const said = (code: OstrelError['code'], text: string) => new OstrelError(code, text, { cause: error });

  const matches = /strict mode violation[\s\S]*?resolved to (\d+) elements/i.exec(message)?.[1];
  if (matches) {
    return said(
      'conflict',
      `${matches} elements match ${name}. Use a ref from browser.snapshot, add a name, or pick one with nth.`,
    );
  }
  if (staleRef.test(message)) return goneError(target);
  if (/Timeout \d+ms exceeded|TimeoutError/i.test(message)) {
    return said(
      'timeout',
      `Could not act on ${name}: ${timeoutReason(message)}. Take a new browser.snapshot and try another target.`,
    );
  }
  if (/(target|page|context|browser)( page, context or browser)? (has been )?closed/i.test(message)) {
    return said('unavailable', 'The browser tab was closed. Open the page again.');
  }
  const network = /net::(ERR_[A-Z_]+)/.exec(message)?.[1];
  if (network) return said('unavailable', `The page could not be loaded (${network}).`);
  return said('internal', `The browser action failed: ${firstChars(firstLine(message), 240)}`);
}

function timeoutReason(message: string): string {
  const covering = /(<[^\n]*?>)?[^\n]*intercepts pointer events/i.exec(message);
  if (covering) return covering[1] ? `${firstChars(covering[1], 160)} lies over it` : 'something else covers it';
  return timeoutReasons.find(([pattern]) => pattern.test(message))?.[1] ?? 'it did not become ready';
}
