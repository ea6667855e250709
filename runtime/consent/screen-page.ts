// A window or a phone's screen in the terms in which web pages are judged.

import { codeFieldWords } from '../../common/browser/code-field-words.ts';
import type { ElementFacts, FilledField } from '../../common/browser/element-facts.ts';
import { cardField, isComposed, isWrittenText, joined, pricedRows, wordsAround } from './screen-words.ts';

/** An element as its program describes it. */
export interface ScreenElement {
  /** As pages call it. */
  role: string;
  /** What it is called, or says. */
  name: string;
  /** What stands in it or is chosen there; "✓" in a tick. Never a secret. */
  value?: string;
  /** What the step types there. */
  typed?: string;
  /** It takes several lines, as a letter does and no name or number. */
  multiline?: boolean;
  /** It holds more than `value` says. */
  cut?: boolean;
  /** Its value names files. */
  file?: boolean;
  top?: number;
  bottom?: number;
}

interface Screen {
  elements: readonly ScreenElement[];
  /** One of them. */
  touched?: ScreenElement;
  /** Any text counts as one that may go out. */
  careful: boolean;
  /** Its program keeps what is written there, and sells nothing. */
  keeps?: boolean;
}

type PageFacts = Pick<
  ElementFacts,
  'focusEditable' | 'takesCard' | 'around' | 'fields' | 'page' | 'pageFields' | 'buttons' | 'code' | 'cart'
>;

const mostOnPage = 20_000;
const mostButtons = 200;
/** A person who cannot read all of it should know. */
const cutText = '…\n(There is more, which cannot be shown here: look at the screen itself.)';

/** What stands there, whichever of the elements is touched. */
export function screenPage({ elements, touched, careful, keeps }: Screen): PageFacts {
  const fields = elements.filter(isField);
  const texts = elements.filter((one) => !isField(one) && !one.file && one.name);
  const others = elements.filter((one) => one !== touched);
  const code = touched && takesCode(touched) ? 'own' : others.some(takesCode) ? 'near' : undefined;
  const isLong = (one: ScreenElement) => careful || one.cut || one.multiline || isWrittenText(one.name, textIn(one));
  const entered = elements.filter((one) => one.file || (isField(one) && textIn(one)));
  const facts = {
    focusEditable: !keeps && touched?.role === 'textbox' && isComposed(touched),
    fields: entered.map((one) => filledField(one, !keeps && isLong(one))),
    cart: pricedRows(texts),
  };
  if (keeps) return { ...facts, takesCard: false, around: '' };
  return {
    ...facts,
    takesCard: fields.some(({ name, value = '' }) => cardField.test(`${name} ${value}`)),
    around: wordsAround(texts.map(({ name }) => name)),
    page: joined(texts.flatMap(({ role, name, value }) => (role === 'button' ? [] : [name, value]))).slice(
      0,
      mostOnPage,
    ),
    pageFields: elements
      .filter((one) => entered.includes(one) || (!isField(one) && one.value))
      .map((one) => filledField(one, one.cut || isComposed(one))),
    buttons: others.flatMap(({ role, name }) => (role === 'button' ? [name] : [])).slice(0, mostButtons),
    ...(code && { code }),
  };
}

function filledField(one: ScreenElement, isLong = false): FilledField {
  const { role, name, value = '', cut, file } = one;
  const long = isLong && role === 'textbox';
  return { label: name, value: cut ? value + cutText : value, ...(long && { long }), ...(file && { file }) };
}

function isField({ role }: ScreenElement): boolean {
  return role === 'textbox' || role === 'searchbox';
}

function takesCode(one: ScreenElement): boolean {
  return isField(one) && codeFieldWords.test(one.name) && !cardField.test(one.name);
}

function textIn({ value = '', typed = '' }: ScreenElement): string {
  return value + typed;
}
