import type { ElementState } from '../../../common/desktop/hands.ts';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import { maskedFieldValue } from '../../../common/secrets/secret-field-labels.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { hidesValue } from '../elements/render-tree.ts';

export interface Checks {
  verified: boolean;
  /** A line for each thing that was expected. */
  checks: string[];
}

/** Whether an element became what an agent expected. Without an element, it is gone. */
export function checkExpectations(
  { gone, value, toggle, expanded, selected }: ElementState,
  element: UiNode | undefined,
): Checks {
  const now = String(element?.value ?? '');
  const shown = element && hidesValue(element) ? maskedFieldValue(now) : firstChars(now, 300);
  const isExpanded = element?.expand === 'expanded';
  const checks: [expected: unknown, isSo: boolean, text: string][] = [
    [gone, gone === !element, gone ? 'element is gone' : 'element still exists'],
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
