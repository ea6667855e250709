import { type SideStep, sideStepActions } from '../../../common/browser/side-request.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { secretIdOf } from '../../../common/secrets/secret-handles.ts';
import { type ToolStep, targetOf } from '../act/step-fields.ts';

const pointed = ['click', 'double_click', 'right_click', 'hover', 'drag'];
const free = ['press', 'type', 'scroll', 'back', 'forward', 'reload'];

/** Refuses what the person's browser does not take, before anything has run. */
export function checkSideStep(step: ToolStep): void {
  const { action, ref, role, label, placeholder, text, css, x, y, value } = step;
  if (!sideStepActions.some((one) => one === action)) {
    throwBadRequest(`${action} works in my own browser, not in the person's.`);
  }
  const hasWords = [role, label, placeholder, text].some(Boolean);
  if (css && !ref && !hasWords) {
    throwBadRequest(
      "A css selector works in my own browser; in the person's browser I name the element by ref or by its words.",
    );
  }
  const hasPoint = pointed.includes(action) && x !== undefined && y !== undefined;
  if (!ref && !hasWords && !hasPoint && (!free.includes(action) || secretIdOf(value))) {
    throwBadRequest(
      "This step needs an element: in the person's browser I name it by ref (browser.snapshot or browser.find there) or by its words.",
    );
  }
}

/** `ref`: of the element that the agent named by its words. */
export function toSideStep(step: ToolStep, ref = step.ref): SideStep {
  const { action, value, values, key, amount, x, y, toRef, toX, toY } = step;
  return {
    action: action as SideStep['action'],
    ...(ref && { ref }),
    ...(ref !== step.ref && { named: step.nth === undefined ? ('words' as const) : ('place' as const) }),
    ...(value !== undefined && { value }),
    ...(values && { values }),
    ...(key !== undefined && { key }),
    ...(amount !== undefined && { dy: amount }),
    ...(pointed.includes(action) && x !== undefined && y !== undefined && { x, y }),
    ...(action === 'drag' && toRef && { toRef }),
    ...(action === 'drag' && toX !== undefined && toY !== undefined && { toX, toY }),
  };
}

/** The words by which the agent names the element; nothing when it gives a ref, or none. */
export function wordsOf(step: ToolStep) {
  const target = targetOf(step);
  return target && !target.ref && [target.role, target.label, target.placeholder, target.text].some(Boolean)
    ? target
    : undefined;
}
