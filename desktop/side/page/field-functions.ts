// What steps do with a field. Each of these runs in the page, on the field.

interface FieldFacts {
  editable: boolean;
  disabled: boolean;
  readonly: boolean;
  /** It takes no text but a whole value. */
  direct: boolean;
}

export function fieldFacts(element: Element | null): FieldFacts {
  // Of another frame, so no `instanceof`.
  const field = element as HTMLInputElement | null;
  const type = field?.matches('input') ? field.type.toLowerCase() : '';
  const others = ['checkbox', 'radio', 'submit', 'button', 'reset', 'image', 'file', 'range', 'color', 'hidden'];
  return {
    editable: type ? !others.includes(type) : field?.matches('textarea') === true || field?.isContentEditable === true,
    disabled: field?.matches(':disabled') === true,
    readonly: field?.readOnly === true,
    direct: ['date', 'time', 'datetime-local', 'month', 'week'].includes(type),
  };
}

export function selectAllText(element: Element | null): void {
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) element.select();
  else if (element) getSelection()?.selectAllChildren(element);
}

/** Gives whether the field took it. */
export function setFieldValue(element: Element | null, value: string): boolean {
  if (!(element instanceof HTMLInputElement)) return false;
  element.value = value;
  for (const name of ['input', 'change']) element.dispatchEvent(new Event(name, { bubbles: true, composed: true }));
  return element.value === value;
}

type Choice =
  { picked: string[] } | { refused: 'not-select' | 'disabled' } | { refused: 'no-option'; options: string[] };

/** By value or by what is read on an option. */
export function chooseOptions(element: Element | null, wanted: string[]): Choice {
  if (!(element instanceof HTMLSelectElement)) return { refused: 'not-select' };
  if (element.matches(':disabled')) return { refused: 'disabled' };
  const plain = (text: string | null) => (text ?? '').trim().toLowerCase();
  const words = wanted.map(plain);
  const options = [...element.options];
  const isWanted = ({ value, label, textContent }: HTMLOptionElement) =>
    wanted.includes(value) || words.includes(plain(label)) || words.includes(plain(textContent));
  const isFree = (option: HTMLOptionElement) => !option.matches(':disabled');
  const found = options
    .filter((option) => isFree(option) && isWanted(option))
    .slice(0, element.multiple ? undefined : 1);
  const shown = (option: HTMLOptionElement) => option.label || option.value;
  if (found.length === 0) return { refused: 'no-option', options: options.slice(0, 15).map(shown) };
  if (element.multiple) for (const option of options) option.selected = found.includes(option);
  for (const option of found) option.selected = true;
  for (const name of ['input', 'change']) element.dispatchEvent(new Event(name, { bubbles: true, composed: true }));
  return { picked: found.map(shown) };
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
