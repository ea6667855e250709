import type { SideStep } from '../../../common/browser/side-request.ts';
import { notChosenText } from '../../../common/browser/whole-fields.ts';
import { chooseOptions, setChecked } from '../../../common/in-page/field-functions.ts';
import type { PageElement } from '../reading/page-element.ts';
import { SideError } from '../session/side-error.ts';
import { aimPress } from './aim.ts';
import { asAgreed } from './as-agreed.ts';
import { changeField } from './change-field.ts';
import { placeOf } from './element-place.ts';
import type { Hand } from './hand.ts';
import { click, movePointer, pressAt } from './move-pointer.ts';
import type { PointerAction } from './step-context.ts';

export async function select(hand: Hand, { ref = '', value = '', values = [], expect }: SideStep): Promise<void> {
  const list = await pointAt(hand, ref, 'select');
  const wanted = values.length > 0 ? values : [value];
  const choice = await changeField(hand, list, expect, chooseOptions, wanted);
  if ('picked' in choice) return;
  if (choice.refused === 'not-select') {
    throw new SideError(`The element ${ref} is not a list box – click it, then click the option.`);
  }
  if (choice.refused === 'disabled') throw new SideError(`The list box ${ref} is disabled.`);
  throw new SideError(notChosenText(choice, wanted));
}

export async function check(hand: Hand, { action, ref = '', expect }: SideStep): Promise<void> {
  const box = await pointAt(hand, ref, 'click');
  const wanted = action === 'check';
  switch (await changeField(hand, box, expect, setChecked, wanted)) {
    case 'done':
      return;
    case 'click': {
      // Only the pointer helps: it is no box of the browser's own.
      hand.isDone = false;
      const point = await aimPress(hand, { ref }, 'click');
      return asAgreed(hand, { expect }, { element: box }, () => pressAt(hand, point, click));
    }
    case 'not-checkbox':
      throw new SideError(`The element ${ref} is not a checkbox, switch or radio button – click it instead.`);
    case 'disabled':
      throw new SideError(`The element ${ref} is disabled.`);
    case 'radio':
      throw new SideError('A radio button cannot be unchecked – check another one of its group.');
    case 'unchanged':
      throw new SideError(`The element ${ref} did not change to ${wanted ? 'checked' : 'unchecked'}.`);
  }
}

/** Shows the person what changes next. */
async function pointAt(hand: Hand, ref: string, action: PointerAction): Promise<PageElement> {
  const element = await hand.until(hand.element(ref));
  const place = await hand.until(placeOf(hand, element));
  if (place) await movePointer(hand, place, action, ref);
  return element;
}
