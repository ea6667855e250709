// What steps do with a field. Each of these runs in the page, on the field.
import type { InputTypes } from '../browser/input-types.ts';
import type { HeldValue } from '../browser/whole-fields.ts';

interface FieldFacts {
  /** Of an input; "select" for a list to choose from. */
  type: string;
  /** It takes keys. */
  editable: boolean;
  isEmpty: boolean;
  disabled: boolean;
  readonly: boolean;
}

export function fieldFacts(element: Element | null, types: InputTypes): FieldFacts {
  // Of another frame, so no `instanceof`.
  const field = element as HTMLInputElement | null;
  const type = field?.matches('input') ? field.type.toLowerCase() : '';
  return {
    type: field?.matches('select') ? 'select' : type,
    editable: type
      ? types[type]?.typed === true
      : field?.matches('textarea') === true || field?.isContentEditable === true,
    isEmpty: !field?.value,
    disabled: field?.matches(':disabled') === true,
    readonly: field?.readOnly === true,
  };
}

export function selectAllText(element: Element | null): void {
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) element.select();
  else if (element) getSelection()?.selectAllChildren(element);
}

/** What then stands there; else the field is as it was, and says which values it takes. */
export function setFieldValue(element: Element | null, value: string): { held: string } | { bounds: string } {
  if (!(element instanceof HTMLInputElement)) return { bounds: '' };
  // Pages watch the field's own property, and would take this for a change of theirs.
  const set = (text: string) =>
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(element, text);
  const { value: before, type, min, max, step } = element;
  element.focus();
  set(value);
  const held = element.value;
  const isNumber = type === 'number' || type === 'range';
  if (value && (isNumber ? held === '' || Number(held) !== Number(value) : held === '')) {
    set(before);
    const bounds = [min && ` from ${min}`, max && ` up to ${max}`, isNumber && step && ` in steps of ${step}`];
    return { bounds: bounds.filter(Boolean).join('') };
  }
  for (const name of ['input', 'change']) element.dispatchEvent(new Event(name, { bubbles: true, composed: true }));
  return { held };
}

/** What stands in a field of the browser's own. */
export function heldValue(element: Element | null): HeldValue | undefined {
  if (!element?.matches('input, textarea')) return undefined;
  const { value: text, maxLength } = element as HTMLInputElement;
  return { text, isFull: maxLength > 0 && text.length >= maxLength };
}

type Choice =
  | { picked: string[] }
  | { refused: 'not-select' | 'disabled' }
  | { refused: 'no-option' | 'several' | 'not-held'; options: string[] };

/** By what is read on an option, else by its value. */
export function chooseOptions(element: Element | null, wanted: string[]): Choice {
  if (!(element instanceof HTMLSelectElement)) return { refused: 'not-select' };
  if (element.matches(':disabled')) return { refused: 'disabled' };
  const plain = (text: string | null) => (text ?? '').trim().toLowerCase();
  const words = wanted.map(plain);
  const options = [...element.options];
  const free = options.filter((option) => !option.matches(':disabled'));
  // The agent has read the words; a value may be the word of another option, as "1" for the month after January.
  const called = (word: string) =>
    free.filter((one) => [one.label, one.textContent].some((text) => plain(text) === word));
  const found = wanted.map((value, place) => {
    const read = called(words[place] ?? '');
    const byValue = (read.length > 0 ? read : free).filter((option) => option.value === value);
    // Some lists have the usual ones twice.
    const isFirst = (one: HTMLOptionElement, at: number, all: HTMLOptionElement[]) =>
      all.findIndex((other) => other.value === one.value) === at;
    return (byValue.length > 0 ? byValue : read).filter(isFirst);
  });
  const shown = (option: HTMLOptionElement) => option.label || option.value;
  if (found.some(({ length }) => length === 0)) {
    return { refused: 'no-option', options: options.slice(0, 15).map(shown) };
  }
  const several = found.find(({ length }) => length > 1);
  if (several) return { refused: 'several', options: several.slice(0, 15).map(({ value }) => value) };
  const picked = [...new Set(found.flat())];
  if (picked.length > 1 && !element.multiple) return { refused: 'several', options: picked.map(shown) };
  if (element.multiple) for (const option of options) option.selected = picked.includes(option);
  for (const option of picked) option.selected = true;
  for (const name of ['input', 'change']) element.dispatchEvent(new Event(name, { bubbles: true, composed: true }));
  if (!picked.every(({ selected }) => selected)) {
    return { refused: 'not-held', options: [...element.selectedOptions].map(shown) };
  }
  return { picked: picked.map(shown) };
}

type Tick = 'not-checkbox' | 'disabled' | 'radio' | 'click' | 'done' | 'unchanged';

/** Says "click" where only a real one helps. */
export function setChecked(element: Element | null, checked: boolean): Tick {
  const native = element instanceof HTMLInputElement && /^(checkbox|radio)$/.test(element.type) ? element : undefined;
  const roles = '[role=checkbox], [role=switch], [role=radio], [role=menuitemcheckbox], [role=menuitemradio]';
  if (!native && !element?.matches(roles)) return 'not-checkbox';
  const isDisabled = native ? native.matches(':disabled') : element?.getAttribute('aria-disabled') === 'true';
  if (isDisabled) return 'disabled';
  const isChecked = () => (native ? native.checked : element?.getAttribute('aria-checked') === 'true');
  if (isChecked() === checked) return 'done';
  if (native?.type === 'radio' && !checked) return 'radio';
  if (!native) return 'click';
  native.click();
  return isChecked() === checked ? 'done' : 'unchanged';
}
