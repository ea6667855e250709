import { inputTypes } from '../../../common/browser/input-types.ts';
import type { SideStep } from '../../../common/browser/side-request.ts';
import { notHeldText, notTakenText, takesWhole, typesWhole, wholeValue } from '../../../common/browser/whole-fields.ts';
import { fieldFacts, heldValue, selectAllText, setFieldValue } from '../../../common/in-page/field-functions.ts';
import { hasKeyboard } from '../../../common/in-page/has-keyboard.ts';
import type { PageElement } from '../reading/page-element.ts';
import { touchedBy } from '../reading/touched-element.ts';
import { SideError } from '../session/side-error.ts';
import { aimPress } from './aim.ts';
import { asAgreed } from './as-agreed.ts';
import { changeField } from './change-field.ts';
import { placeOfElement } from './element-place.ts';
import type { Hand } from './hand.ts';
import { click, movePointer, pressAt } from './move-pointer.ts';
import { pressKeys, readCombo, typeKeys } from './press-keys.ts';
import { writeInto } from './write-into.ts';

type Entering = Pick<SideStep, 'expect'> & { text: string; replaces: boolean };

/** Puts a text in place of what stands in a field. */
export async function fill(hand: Hand, { ref = '', value = '', expect }: SideStep): Promise<void> {
  const field = await findField(hand, ref);
  const isWhole = takesWhole(field.type);
  if (!field.editable && !isWhole)
    throw new SideError(`The element ${ref} is not a text field – click it, or use select or check.`);
  await goToField(hand, field);
  if (isWhole) return setWhole(hand, field, value, expect);
  await enter(hand, field, { text: value, replaces: true, expect });
  await checkHeld(hand, field, value);
}

async function setWhole(hand: Hand, field: TypedField, written: string, expect?: SideStep['expect']): Promise<void> {
  const { type } = field;
  const whole = wholeValue(type, written);
  if ('problem' in whole) throw new SideError(whole.problem);
  const set = await changeField(hand, field, expect, setFieldValue, whole.value);
  if ('bounds' in set) throw new SideError(notTakenText(type, written, set.bounds));
  await checkHeld(hand, field, set.held);
}

/** The page may have changed it since, or taken it out again. */
async function checkHeld(hand: Hand, { session, objectId, type }: TypedField, text: string): Promise<void> {
  // What stands there no longer needs an answer: the page may be on its way to the next one.
  const held = await hand.until(session.callOn(objectId, heldValue).catch(() => undefined));
  const problem = held === undefined ? undefined : notHeldText(type, text, held);
  if (problem) throw new SideError(problem);
}

/** Types where the keyboard is, or into the element of a ref. */
export async function type(hand: Hand, step: SideStep): Promise<void> {
  const { ref, value = '', expect } = step;
  if (ref === undefined) {
    const at = await hand.until(touchedBy(hand.tab.cdp, {}, hand.context.group));
    const facts = at && (await hand.until(at.session.callOn(at.objectId, fieldFacts, inputTypes)));
    return asAgreed(hand, step, {}, () => {
      if (at && facts && typesWhole(facts, value)) return setWhole(hand, { ...at, type: facts.type }, value);
      return facts?.editable ? insert(hand, value) : typeKeys(hand, value);
    });
  }
  const element = await findField(hand, ref);
  if (element.type === 'select') throw new SideError(`The element ${ref} is a list box: use select.`);
  const isWhole = typesWhole(element, value);
  if (element.editable || isWhole) {
    await goToField(hand, element);
    if (isWhole) return setWhole(hand, element, value, expect);
    return enter(hand, element, { text: value, replaces: false, expect });
  }
  if (element.disabled) throw new SideError(`The element ${ref} is disabled.`);
  const point = await aimPress(hand, { ref }, 'click');
  await asAgreed(hand, step, { point }, async () => {
    await pressAt(hand, point, click);
    hand.isDone = false;
    await typeKeys(hand, value);
  });
}

type FoundField = Awaited<ReturnType<typeof findField>>;
type TypedField = Pick<FoundField, 'session' | 'objectId' | 'type'>;

async function findField(hand: Hand, ref: string) {
  const element = await hand.until(hand.element(ref));
  const facts = element.session.callOn(element.objectId, fieldFacts, inputTypes);
  const [known, place] = await hand.until(Promise.all([facts, placeOfElement(hand, element)]));
  return { ...element, ...known, place };
}

/** The person sees where the agent writes. */
async function goToField(hand: Hand, { ref, disabled, readonly, place }: FoundField) {
  if (disabled) throw new SideError(`The text field ${ref} is disabled.`);
  if (readonly) throw new SideError(`The text field ${ref} is read-only.`);
  if (place) await movePointer(hand, place, 'type', ref);
}

/** Where the page does it itself, the text can't end up in the field that the person has just gone to. */
async function enter(hand: Hand, field: PageElement, { text, replaces, expect }: Entering): Promise<void> {
  const given = { text, replaces, hasKeyboard };
  const written = await changeField(hand, field, expect, writeInto, given);
  if (written === 'written') return;
  if (written === 'refused') throw new SideError(notTakenText('', text, ''));
  if (written === 'lost') throw lostError(field);
  hand.isDone = false;
  await takeKeyboard(hand, field);
  await asAgreed(hand, { expect }, { element: field }, async () => {
    if (replaces) await hand.until(field.session.callOn(field.objectId, selectAllText));
    await (text ? insert(hand, text) : pressKeys(hand, readCombo('Delete')));
  });
}

async function takeKeyboard(hand: Hand, field: PageElement): Promise<void> {
  const { session, objectId, backendNodeId } = field;
  hand.checkFree();
  await hand.until(session.send('DOM.focus', { backendNodeId }));
  if (!(await hand.until(session.callOn(objectId, writesHere, hasKeyboard)))) throw lostError(field);
}

function lostError({ ref }: PageElement): SideError {
  return new SideError(`The field ${ref} did not keep the keyboard, so nothing was entered. Take a new snapshot.`);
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
