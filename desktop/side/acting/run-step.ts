import type { SideStep, SideStepAction } from '../../../common/browser/side-request.ts';
import { notChosenText } from '../../../common/browser/whole-fields.ts';
import { elementName } from '../../../common/in-page/element-name.ts';
import { chooseOptions, setChecked } from '../../../common/in-page/field-functions.ts';
import { type FormWatch, keptBackText, watchForms } from '../../../common/in-page/kept-back-form.ts';
import { asObjects } from '../../../common/json.ts';
import { elementOf, type PageElement } from '../reading/page-element.ts';
import { type StepAim, touchedBy } from '../reading/touched-element.ts';
import { SideError } from '../session/side-error.ts';
import { aimAt, aimPress, seenPlace } from './aim.ts';
import { asAgreed, changedError } from './as-agreed.ts';
import { changeField } from './change-field.ts';
import { openDialogText } from './dialog-text.ts';
import { drag } from './drag.ts';
import { placeOfElement } from './element-place.ts';
import { enterStored } from './enter-stored.ts';
import { fill, type } from './enter-text.ts';
import { Hand, PageAsks } from './hand.ts';
import { click, movePointer, pressAt } from './move-pointer.ts';
import { oneAtATime } from './one-at-a-time.ts';
import { answerDialog, pressKeys, readCombo } from './press-keys.ts';
import type { PointerAction, StepContext } from './step-context.ts';

const wheelRestMs = 250;

type Act = (hand: Hand, step: SideStep) => Promise<unknown>;

const acts: Record<SideStepAction, Act> = {
  click: (hand, step) => press(hand, step, click),
  double_click: (hand, step) => press(hand, step, { button: 'left', count: 2 }),
  right_click: (hand, step) => press(hand, step, { button: 'right', count: 1 }),
  hover: (hand, step) => aimAt(hand, step, 'move'),
  fill,
  type,
  press: pressKey,
  select,
  check,
  uncheck: check,
  scroll,
  scroll_into_view: async (hand, { ref = '' }) => seenPlace(hand, await hand.until(hand.element(ref))),
  back: (hand) => goThroughHistory(hand, -1),
  forward: (hand) => goThroughHistory(hand, 1),
  reload,
  drag,
};

/**
 * Fails with a `SideError` that tells the agent why, or with the page's own error. The person comes first: from their first
 * touch on, the agent only lets go of what it holds.
 */
export async function runStep(context: StepContext, step: SideStep): Promise<void> {
  const asked = Date.now();
  await oneAtATime(context.open.tab, () => takeStep(new Hand(context, asked), step));
}

async function takeStep(hand: Hand, step: SideStep): Promise<void> {
  const { tab } = hand;
  hand.named = step.named ?? 'ref';
  if (tab.dialog && step.action !== 'press') throw new SideError(openDialogText(tab.dialog));
  await tab.cdp.ready();
  try {
    if (step.secret) await enterStored(hand, step, step.secret);
    else await acts[step.action](hand, step);
  } catch (error) {
    if (!(error instanceof PageAsks)) throw error;
    // What the page asks may be the very effect of the step.
    if (!hand.isDone) throw new SideError(tab.dialog ? openDialogText(tab.dialog) : error.message);
  }
}

async function press(hand: Hand, step: SideStep, how: Parameters<typeof pressAt>[2]): Promise<void> {
  await sendsForm(hand, step, async () => {
    const point = await aimPress(hand, step, 'click');
    await asAgreed(hand, step, { point }, () => pressAt(hand, point, how));
  });
}

async function pressKey(hand: Hand, step: SideStep): Promise<void> {
  const { ref, key = '' } = step;
  const combo = readCombo(key);
  if (hand.tab.dialog) return answerDialog(hand, combo, step);
  if (step.asks) throw changedError({ name: step.asks }, null);
  if (ref !== undefined) await focus(hand, ref);
  await sendsForm(hand, step, () => asAgreed(hand, step, {}, () => pressKeys(hand, combo)));
}

/** What takes no focus leaves the keys to whatever has it. */
export async function focus(hand: Hand, ref: string): Promise<void> {
  const { session, backendNodeId } = await hand.until(hand.element(ref));
  hand.checkFree();
  const focused = session.send('DOM.focus', { backendNodeId }).catch((error: unknown) => {
    if (error instanceof SideError) throw error;
  });
  await hand.until(focused);
}

async function scroll(hand: Hand, step: SideStep): Promise<void> {
  const { width, height } = await hand.until(hand.view);
  let point = { x: width / 2, y: height / 2 };
  if (step.ref !== undefined || step.x !== undefined) point = await aimAt(hand, step, 'scroll');
  else await movePointer(hand, { point, size: 200 }, 'scroll');
  const { dx: deltaX = 0, dy: deltaY = Math.round(0.8 * height) || 600 } = step;
  const turned = hand.mouse('mouseWheel', point, { deltaX, deltaY });
  hand.isDone = true;
  await hand.until(turned);
  await hand.rest(wheelRestMs);
}

const sendsAgain =
  'This page is the answer to a form, and loading it again would send the form again. Open its address instead.';

async function goThroughHistory(hand: Hand, by: 1 | -1): Promise<void> {
  const { cdp } = hand.tab;
  const { currentIndex, entries } = await hand.until(cdp.send('Page.getNavigationHistory'));
  const entry = asObjects(entries)[Number(currentIndex) + by];
  if (!entry) throw new SideError(`There is no page to go ${by === 1 ? 'forward' : 'back'} to.`);
  hand.acts();
  hand.isDone = true;
  await hand.until(cdp.send('Page.navigateToHistoryEntry', { entryId: entry.id }));
}

async function reload(hand: Hand): Promise<void> {
  const { cdp, answersForm } = hand.tab;
  if (answersForm) throw new SideError(sendsAgain);
  hand.acts();
  hand.isDone = true;
  await hand.until(cdp.send('Page.reload'));
}

/** Takes a press, which fails where the browser keeps the form back that it would send. */
async function sendsForm(
  hand: Hand,
  { ref, x, y }: Pick<SideStep, 'ref' | 'x' | 'y'>,
  act: () => Promise<void>,
): Promise<void> {
  const { tab, context, named } = hand;
  const { open, group } = context;
  const aim: StepAim = x === undefined || y === undefined ? {} : { point: { x, y } };
  const look = async () => {
    const pressed = await (ref === undefined ? touchedBy(tab.cdp, aim, group) : elementOf(open, ref, group, named));
    const watch = await pressed?.session.objectOf(pressed.objectId, watchForms, elementName);
    return pressed && watch ? { session: pressed.session, watch } : undefined;
  };
  // What is wrong with the element, the press itself says.
  const found = await hand.until(look().catch(() => undefined));
  await act();
  if (!found) return;
  // A page that went on to the next one has sent it.
  const kept = found.session.callOn(found.watch, (one) => (one as unknown as FormWatch).end()).catch(() => []);
  const problem = keptBackText(await hand.until(kept));
  if (problem) throw new SideError(problem);
}

async function select(hand: Hand, { ref = '', value = '', values = [], expect }: SideStep): Promise<void> {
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

async function check(hand: Hand, { action, ref = '', expect }: SideStep): Promise<void> {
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
  const place = await hand.until(placeOfElement(hand, element));
  if (place) await movePointer(hand, place, action, ref);
  return element;
}
