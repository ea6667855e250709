import { type ElementState, isGone, type Outcome } from '../../../common/desktop/hands.ts';
import { maskedFieldValue } from '../../../common/secrets/secret-field-labels.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { hidesValue } from '../elements/render-tree.ts';

export interface Checks {
  verified: boolean;
  /** A line for each thing that was expected. */
  checks: string[];
}

const unknown = ' (now unknown: its program does not tell)';

/** Whether an element or a window became what an agent expected. */
export function checkExpectations({ gone, value, toggle, expanded, selected }: ElementState, outcome: Outcome): Checks {
  const { element } = outcome;
  const isNow = isGone(outcome);
  const now = String(element?.value ?? '');
  const shown = element && hidesValue(element) ? maskedFieldValue(now) : firstChars(now, 300);
  const isExpanded = element?.expand === 'expanded';
  const checks: [expected: unknown, isSo: boolean, text: string][] = [
    [gone, gone === isNow, `${gone ? 'element is gone' : 'element still exists'}${isNow === undefined ? unknown : ''}`],
    [value, element !== undefined && now === value, `value is "${value}" (now "${shown}")`],
    [toggle, element?.toggle === toggle, `toggle is ${toggle} (now ${element?.toggle ?? 'unknown'})`],
    [
      expanded,
      element !== undefined && isExpanded === expanded,
      `element is ${expanded ? 'expanded' : 'collapsed'} (now ${element?.expand ?? 'unknown'})`,
    ],
    [
      selected,
      element !== undefined && (element.selected ?? false) === selected,
      `element is ${selected ? 'selected' : 'not selected'}`,
    ],
  ];
  const given = checks.filter(([expected]) => expected !== undefined);
  return {
    verified: given.every(([, isSo]) => isSo),
    checks: given.map(([, isSo, text]) => `${isSo ? 'ok' : 'FAILED'}: ${text}`),
  };
}
