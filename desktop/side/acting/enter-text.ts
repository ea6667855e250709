import type { SideStep } from '../../../common/browser/side-request.ts';
import { hasKeyboard } from '../../../common/in-page/has-keyboard.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { fieldFacts, selectAllText, setFieldValue } from '../page/field-functions.ts';
import type { PageElement } from '../reading/page-element.ts';
import { touchedBy } from '../reading/touched-element.ts';
import { SideError } from '../session/side-error.ts';
import { aimPress } from './aim.ts';
import { asAgreed } from './as-agreed.ts';
import { changeField } from './change-field.ts';
import { placeOf } from './element-place.ts';
import type { Hand } from './hand.ts';
import { click, movePointer, pressAt, restBefore } from './move-pointer.ts';
import { pressKeys, readCombo, typeKeys } from './press-keys.ts';

/** Puts a text in place of what stands in a field. */
export async function fill(hand: Hand, { ref = '', value = '', expect }: SideStep): Promise<void> {
  const field = await hand.until(hand.element(ref));
  const { editable, direct, ...state } = await hand.until(field.session.callOn(field.objectId, fieldFacts));
  if (!editable) throw new SideError(`The element ${ref} is not a text field – click it, or use select or check.`);
  await takeField(hand, field, state);
  if (direct) {
    hand.checkFree();
    if (await changeField(hand, field, expect, setFieldValue, value)) return;
    throw new SideError(`The field ${ref} did not take the value ${JSON.stringify(firstChars(value, 60))}.`);
  }
  await asAgreed(hand, expect, { element: field }, async () => {
    await hand.until(field.session.callOn(field.objectId, selectAllText));
    await checkKeyboard(hand, field);
    await (value ? insert(hand, value) : pressKeys(hand, readCombo('Delete')));
  });
}

/** Types where the keyboard is, or into the element of a ref. */
export async function type(hand: Hand, step: SideStep): Promise<void> {
  const { ref, value = '', expect } = step;
  if (ref === undefined) {
    const at = await hand.until(touchedBy(hand.tab.cdp, {}, hand.context.group));
    const facts = at && (await hand.until(at.session.callOn(at.objectId, fieldFacts)));
    const enter = () => (facts?.editable && !facts.direct ? insert(hand, value) : typeKeys(hand, value));
    return asAgreed(hand, expect, {}, enter);
  }
  const element = await hand.until(hand.element(ref));
  const { editable, direct, ...state } = await hand.until(element.session.callOn(element.objectId, fieldFacts));
  if (editable) {
    await takeField(hand, element, state);
    const enter = async () => {
      await checkKeyboard(hand, element);
      await (direct ? typeKeys(hand, value) : insert(hand, value));
    };
    return asAgreed(hand, expect, {}, enter);
  }
  if (state.disabled) throw new SideError(`The element ${ref} is disabled.`);
  const point = await aimPress(hand, { ref }, 'click');
  await restBefore(hand, point);
  const enter = async () => {
    await pressAt(hand, point, click);
    hand.isDone = false;
    await typeKeys(hand, value);
  };
  return asAgreed(hand, expect, { point }, enter);
}

/** Gives a text field the keyboard. */
async function takeField(
  hand: Hand,
  field: PageElement,
  { disabled, readonly }: { disabled: boolean; readonly: boolean },
): Promise<void> {
  const { ref, session, backendNodeId } = field;
  if (disabled) throw new SideError(`The text field ${ref} is disabled.`);
  if (readonly) throw new SideError(`The text field ${ref} is read-only.`);
  const place = await hand.until(placeOf(hand, field));
  if (place) await movePointer(hand, place, 'type', ref);
  hand.checkFree();
  await hand.until(session.send('DOM.focus', { backendNodeId }));
}

/** A page may pass the keyboard on, and the text would go into another field, or another site's. */
async function checkKeyboard(hand: Hand, { ref, session, objectId }: PageElement): Promise<void> {
  if (await hand.until(session.callOn(objectId, writesHere, hasKeyboard))) return;
  throw new SideError(`The field ${ref} did not keep the keyboard, so nothing was entered. Take a new snapshot.`);
}

/** Runs in the page. What stands in a larger text has the keyboard with it. */
function writesHere(element: Element | null, has: typeof hasKeyboard): boolean {
  return (
    has(element) || (element instanceof HTMLElement && element.isContentEditable && has(element.closest(':focus')))
  );
}

async function insert(hand: Hand, text: string): Promise<void> {
  const entered = hand.insert(text);
  hand.isDone = true;
  await hand.until(entered);
}
