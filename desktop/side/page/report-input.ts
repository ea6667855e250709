import type { PageReport, ReportedElement } from './side-page.ts';
import type { SidePageParts } from './side-page-script.ts';

type InputReport = Extract<PageReport, { k: 'in' }>;

interface InputTools {
  selectors: ReturnType<SidePageParts['elementSelectors']>;
  picker: ReturnType<SidePageParts['elementPicker']>;
  tell: (report: PageReport) => void;
}

/** Tells that somebody uses the page, so that agents make way. Runs in the page. */
export function reportInput({ selectors, picker, tell }: InputTools, parts: SidePageParts): void {
  const pauseMs = 100;
  const isTop = window === window.top;
  const controls =
    'a[href], button, input, select, textarea, summary, option, label, h1, h2, h3, h4, h5, h6, img, ' +
    '[contenteditable]:not([contenteditable=false i]), ' +
    ['button', 'link', 'checkbox', 'radio', 'tab', 'menuitem', 'option', 'switch', 'textbox', 'combobox', 'slider']
      .concat('treeitem', 'gridcell')
      .map((role) => `[role=${role}]`)
      .join(', ');
  let waiting: { report: Omit<InputReport, 'ago'>; since: number; element?: unknown } | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let last = Number.NEGATIVE_INFINITY;
  /** Agents' mouse is twisted, which a person's never is. Each event of a mouse follows one of its pointer. */
  let isAgents = false;
  /** What a button that the person holds has done so far. */
  let held: 'nothing' | 'pressed' | 'was dragged by an agent' = 'nothing';

  const describe = (element: unknown): ReportedElement | undefined => {
    if (!(element instanceof Element)) return undefined;
    const control = element.closest(controls);
    const sel = selectors.near(control ?? element);
    const role = control ? parts.elementRole(control, parts.editorIn) : '';
    const text = control ? parts.elementName(control) : parts.clipWords(element.textContent, 120);
    const name = control || text.length < 120 ? parts.clipWords(text, 80) : '';
    return role || name || sel ? { ...(role && { role }), ...(name && { name }), ...(sel && { sel }) } : undefined;
  };
  const send = () => {
    clearTimeout(timer);
    timer = undefined;
    if (!waiting) return;
    const { report, since, element } = waiting;
    waiting = undefined;
    last = performance.now();
    const target = isTop && describe(element);
    tell({ ...report, ago: Math.round(last - since), ...(target && { target }) });
  };
  const queue = (e: InputReport['e'], event: Event, element?: unknown, key?: string, now = false) => {
    if (isAgents && event.type.startsWith('mouse')) return;
    if (!event.isTrusted || (e === 'move' && waiting && waiting.report.e !== 'move')) return;
    const at = isTop && event instanceof MouseEvent && { x: Math.round(event.clientX), y: Math.round(event.clientY) };
    waiting = {
      report: { k: 'in', e, ...at, ...(!isTop && { frame: 1 }), ...(key && { key }) },
      since: event.timeStamp,
      element,
    };
    const left = last + pauseMs - performance.now();
    if (now || left <= 0) send();
    else timer ??= setTimeout(send, left);
  };

  /** The rest of an agent's drag selects text from where the person presses, and what they type would replace it. */
  const unselect = (field: unknown) => {
    const isField = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
    if (!isField) return getSelection()?.collapse(getSelection()?.anchorNode ?? null, getSelection()?.anchorOffset);
    // Fields such as one for a number tell of none.
    const { selectionStart: start, selectionEnd: end, selectionDirection: direction } = field;
    const at = direction === 'backward' ? end : start;
    if (at !== null) field.setSelectionRange(at, at);
  };
  const innermost = (event: Event) => event.composedPath()[0];
  const hear = <Name extends keyof WindowEventMap>(
    names: Name[],
    listener: (event: WindowEventMap[Name]) => void,
    passive = false,
  ) => {
    for (const name of names) window.addEventListener(name, listener, { capture: true, passive });
  };
  hear(
    ['pointermove', 'pointerdown', 'pointerup'],
    ({ twist, pointerType }) => {
      isAgents = twist === 1 && pointerType === 'mouse';
    },
    true,
  );
  hear(
    ['mousemove'],
    (event) => {
      picker.move(event);
      if (held !== 'nothing') held = isAgents ? 'was dragged by an agent' : 'pressed';
      if (event.movementX || event.movementY) queue('move', event, innermost(event));
    },
    true,
  );
  hear(['mousedown'], (event) => {
    if (!isAgents) held = 'pressed';
    if (!picker.press(event)) queue('click', event, innermost(event), '', true);
  });
  hear(['wheel'], (event) => queue('scroll', event, innermost(event)), true);
  hear(['keydown'], (event) => {
    const key = [...event.key].length === 1 ? 'char' : event.key;
    if (!picker.key(event)) queue('type', event, parts.focusedElement(), key);
  });
  hear(['pointerdown', 'pointerup', 'mouseup', 'click', 'dblclick'], (event) => picker.swallow(event));
  hear(
    ['mouseup'],
    (event) => {
      if (held === 'was dragged by an agent') unselect(parts.focusedElement());
      if (!isAgents) held = 'nothing';
      queue('up', event, undefined, '', true);
    },
    true,
  );
  hear(['scroll', 'resize'], () => picker.changed(), true);
}
