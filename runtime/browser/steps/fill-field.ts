import { setTimeout as sleep } from 'node:timers/promises';
import { inputTypes } from '../../../common/browser/input-types.ts';
import {
  notChosenText,
  notHeldText,
  notTakenText,
  takesWhole,
  wholeValue,
} from '../../../common/browser/whole-fields.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { chooseOptions, fieldFacts, heldValue, setFieldValue } from '../../../common/in-page/field-functions.ts';
import { elementScript } from '../../../common/in-page/page-script.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import type { ActedOn, Scripted } from './clicked-place.ts';
import type { ActionPlace } from './perform-action.ts';

const lookAgainMs = 100;

type Patience = Pick<ActionPlace, 'timeoutMs' | 'signal'>;

export function readFieldFacts(element: Scripted, timeout: number): Promise<ReturnType<typeof fieldFacts>> {
  return inField(element, timeout, fieldFacts, inputTypes);
}

/** Puts a text in place of what stands in a field, and sees that it is there. */
export async function fillField(element: ActedOn, written: string, patience: Patience): Promise<void> {
  const { timeoutMs: timeout } = patience;
  const { type } = await readFieldFacts(element, timeout);
  if (type === 'select') throwBadRequest('This field is a list box: use select.');
  if (!takesWhole(type)) {
    await element.fill(written, { timeout });
    return checkHeld(element, type, written, timeout);
  }
  const whole = wholeValue(type, written);
  if ('problem' in whole) throwBadRequest(whole.problem);
  await whenReady(patience, async () => {
    const { disabled, readonly } = await readFieldFacts(element, timeout);
    return disabled || readonly
      ? `The field is ${disabled ? 'disabled' : 'read-only'}; nothing was entered.`
      : undefined;
  });
  const set = await inField(element, timeout, setFieldValue, whole.value);
  if ('bounds' in set) throwBadRequest(notTakenText(type, written, set.bounds));
  await checkHeld(element, type, set.held, timeout);
}

export async function chooseIn(element: Scripted, wanted: string[], patience: Patience): Promise<void> {
  // The options may still be on their way, as the towns of a country that was chosen just before.
  await whenReady(patience, async () => {
    const choice = await inField(element, patience.timeoutMs, chooseOptions, wanted);
    if ('picked' in choice) return undefined;
    if (choice.refused === 'not-select') throwBadRequest('This is not a list box: I click it, then click the option.');
    if (choice.refused === 'disabled') return 'The list box is disabled.';
    const problem = notChosenText(choice, wanted);
    return choice.refused === 'no-option' ? problem : throwBadRequest(problem);
  });
}

/** Tries again for as long as it gives a problem, then fails with that. */
async function whenReady({ timeoutMs, signal }: Patience, attempt: () => Promise<string | undefined>): Promise<void> {
  const latest = performance.now() + timeoutMs;
  for (;;) {
    signal?.throwIfAborted();
    const problem = await attempt();
    if (problem === undefined) return;
    if (performance.now() > latest) throw new OstrelError('conflict', problem);
    await sleep(lookAgainMs);
  }
}

/** The page may have changed it since, or taken it out again. One that went on to its next page has taken it. */
async function checkHeld(element: Scripted, type: string, text: string, timeout: number): Promise<void> {
  const held = await inField(element, timeout, heldValue).catch(() => undefined);
  const problem = held === undefined ? undefined : notHeldText(type, text, held);
  if (problem) throw new OstrelError('conflict', problem);
}

function inField<Given extends unknown[], Answer>(
  element: Scripted,
  timeout: number,
  main: (element: Element | null, ...given: Given) => Answer,
  ...given: Given
): Promise<Answer> {
  return answerWithin(timeout, element.evaluate(elementScript(main, ...given)));
}
