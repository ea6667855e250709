import type { ElementTarget } from '../../../common/browser/element-target.ts';
import type { EachField } from '../../../common/columns.ts';
import type { ReadOf } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import { secretIdOf } from '../../../common/secrets/secret-handles.ts';
import { type BrowserStep, browserActions } from '../steps/browser-step.ts';
import { targetName } from '../steps/resolve-target.ts';

const words = is.lines(300).maybe();
const place = is.number(0, 20_000).maybe();

/** What an agent says of one step. */
export const stepFields = {
  action: is.oneOf(browserActions),
  ref: is.text(24).maybe().about('From the last snapshot; the surest way to name an element.'),
  role: is.text(40).maybe().about('ARIA role, with name.'),
  name: words,
  label: words,
  placeholder: words,
  text: words,
  css: is.text(500).maybe().about('My own browser only.'),
  exact: is.boolean.maybe(),
  nth: is.integer(0, 500).maybe().about('Which match, from 0.'),
  value: is
    .lines(20_000, { allowEmpty: true })
    .maybe()
    .about('Text to fill or type; a secret or 2FA code as "secret://<id>".'),
  values: is.texts(50, 300).maybe().about('Options to select.'),
  key: is.text(40).maybe().about('For press, e.g. Enter, Control+A.'),
  files: is.texts(20, 1000).maybe().about('For upload: workspace paths.'),
  amount: is.integer(-20_000, 20_000).maybe().about('Scroll pixels, positive is down.'),
  x: place.about(
    "With y: click or hover at this point, CSS px from the top-left of the element (an image tile, a canvas); without an element, in the visible page (the person's browser).",
  ),
  y: place,
  toRef: is
    .text(24)
    .maybe()
    .about(
      "For drag (the person's browser): the ref of the element where the mouse lets go; the start is ref (with x and y: that point in it), or x and y.",
    ),
  toX: place.about('For drag: with toY, the point in the visible page where the mouse lets go.'),
  toY: place,
  submit: is.boolean
    .maybe()
    .about('true when it sends, posts, pays, books or signs in; journaled as an outside effect.'),
};

export type ToolStep = ReadOf<typeof stepFields>;

export function toBrowserStep(step: ToolStep): BrowserStep {
  const { action, value, values, key, files, amount, x, y } = step;
  const secretId = secretIdOf(value);
  return {
    action,
    target: targetOf(step),
    ...(secretId ? { secretId } : { value }),
    values,
    key,
    files,
    amount,
    ...(x !== undefined && y !== undefined && { offset: { x, y } }),
  };
}

/** "click element e12", "fill field "Email" (stored secret)". */
export function stepLabel(step: ToolStep): string {
  const { action, key, value, x, y } = step;
  const parts = [
    action.replaceAll('_', ' '),
    targetName(targetOf(step)),
    x !== undefined && y !== undefined && `at ${Math.round(x)},${Math.round(y)}`,
    action === 'press' && key,
    secretIdOf(value) && '(stored secret)',
  ];
  return parts.filter(Boolean).join(' ');
}

export function targetOf({
  ref,
  role,
  name,
  label,
  placeholder,
  text,
  css,
  exact,
  nth,
}: ToolStep): ElementTarget | undefined {
  const names = [ref, role, label, placeholder, text, css];
  return names.some(Boolean)
    ? ({ ref, role, name, label, placeholder, text, css, exact, nth } satisfies EachField<ElementTarget>)
    : undefined;
}
