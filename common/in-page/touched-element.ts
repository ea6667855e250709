import { codeFieldWords } from '../browser/code-field-words.ts';
import type { AgreedFacts, ElementFacts } from '../browser/element-facts.ts';
import { messageFieldWords } from '../browser/message-field-words.ts';
import { priceRules } from '../browser/price-words.ts';
import { secretFieldRules } from '../browser/secret-field-rules.ts';
import { passwordWords } from '../secrets/secret-field-labels.ts';
import { clickedElement } from './clicked-element.ts';
import { describeElement, type PageParts } from './describe-element.ts';
import { editorIn } from './editor-frame.ts';
import { elementName } from './element-name.ts';
import { elementRole } from './element-role.ts';
import { addressBadges, cardField, filledFields } from './filled-fields.ts';
import type { guardPress, PressGuard } from './guard-press.ts';
import { readEffects } from './read-effects.ts';
import { readSurroundings } from './read-surroundings.ts';
import { shownWords } from './shown-words.ts';

// What a step would touch, for whatever drives the page.

/** Where the element is clicked, for a click. */
export interface Touch {
  click?: Parameters<typeof clickedElement>[1];
}

/** What travels into the page with the functions below. */
export const pageParts: PageParts & { clickedElement: typeof clickedElement; describeElement: typeof describeElement } =
  {
    nameOf: elementName,
    roleOf: elementRole,
    editorIn,
    filledFields,
    addressBadges,
    readEffects,
    readSurroundings,
    shownWords,
    rules: {
      ...priceRules,
      paymentHosts: secretFieldRules.paymentHosts,
      message: messageFieldWords.source,
      code: codeFieldWords.source,
      password: passwordWords.source,
    },
    cardField,
    clickedElement,
    describeElement,
  };

/** Runs in the page. */
export function readTouched(element: Element | null, { click }: Touch, page: typeof pageParts): ElementFacts | null {
  const touched = element && click ? page.clickedElement(element, click).element : element;
  return page.describeElement(touched, page);
}

/** Runs in the page: the frame that a click lands on, and the point of the page within. */
export function frameUnder(element: Element | null, { click = {} }: Touch, page: typeof pageParts) {
  const { element: frame, x, y } = page.clickedElement(element ?? document.documentElement, click);
  if (!(frame instanceof HTMLIFrameElement) || page.editorIn(frame)) return { frame: null, at: { x, y } };
  const { left, top, width, height } = frame.getBoundingClientRect();
  const { paddingLeft, paddingTop } = getComputedStyle(frame);
  const at = {
    x: ((x - left) * frame.offsetWidth) / width - frame.clientLeft - Number.parseFloat(paddingLeft),
    y: ((y - top) * frame.offsetHeight) / height - frame.clientTop - Number.parseFloat(paddingTop),
  };
  return { frame, at };
}

/** Runs in the page. */
export function isEditorFrame(element: Element | null, find: typeof editorIn): boolean {
  return find(element) !== undefined;
}

/** Runs in the page. */
export function guardTouched(
  element: Element | null,
  touch: Touch,
  agreed: AgreedFacts,
  read: typeof readTouched,
  guard: typeof guardPress,
  page: typeof pageParts,
): PressGuard {
  return guard(() => read(element, touch, page), agreed);
}
