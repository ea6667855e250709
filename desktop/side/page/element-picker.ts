import type { clipWords } from './clip-words.ts';
import type { ReportedPick } from './side-page.ts';
import type { SidePageParts } from './side-page-script.ts';

interface PickerTools {
  selectors: ReturnType<typeof elementSelectors>;
  /** The overlay that the page doesn't feel. */
  layer: () => ShadowRoot;
  tell: (pick: ReportedPick) => void;
}

/** The person points at an element and pins it. Runs in the page. */
export function elementPicker({ selectors, layer, tell }: PickerTools, parts: SidePageParts) {
  let isOn = false;
  let held = false;
  let pointer: { x: number; y: number } | undefined;
  let pinned: Element | undefined;
  let frame: number | undefined;
  let boxes: { hover: HTMLElement; label: HTMLElement; pin: HTMLElement } | undefined;

  const makeBoxes = () => {
    const top = layer();
    if (boxes?.pin.getRootNode() === top) return boxes;
    const add = (style: string) => {
      const box = document.createElement('div');
      box.style.cssText = `position:absolute;box-sizing:border-box;pointer-events:none;display:none;${style}`;
      return top.appendChild(box);
    };
    boxes = {
      hover: add('outline:1px solid #2f6fed;background:rgba(47,111,237,.12)'),
      label: add('padding:0 5px;background:#2f6fed;color:#fff;font:11px/16px system-ui,sans-serif;white-space:nowrap'),
      pin: add('outline:2px solid #f59f00;box-shadow:0 0 0 3px rgba(255,255,255,.9)'),
    };
    return boxes;
  };
  const outline = (box: HTMLElement, element: Element | undefined) => {
    box.style.display = element ? 'block' : 'none';
    if (!element) return;
    const { left, top, width, height } = element.getBoundingClientRect();
    Object.assign(box.style, { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` });
  };

  /** What the eye sees there: the page may have laid something unseen over it. */
  const elementAt = ({ x, y }: { x: number; y: number }): Element | undefined => {
    let found = document.elementFromPoint(x, y);
    for (let level = 0; found && level < 16; level++) {
      const inner: Element | null = found.shadowRoot?.elementFromPoint(x, y) ?? null;
      if (!inner || inner === found) break;
      found = inner;
    }
    const overlay = layer().host;
    const isThere = (element: Element) => {
      if (element === overlay || element.matches('slot')) return false;
      const { left, top, right, bottom } = element.getBoundingClientRect();
      if (right <= left || bottom <= top || x < left || y < top || x >= right || y >= bottom) return false;
      const { visibility, opacity } = getComputedStyle(element);
      return visibility !== 'hidden' && opacity !== '0';
    };
    for (let level = 0; found && level < 24; level++) {
      const inner: Element | undefined = [...(found.shadowRoot ?? found).children].slice(-200).findLast(isThere);
      if (!inner) break;
      found = inner;
    }
    return found ?? undefined;
  };

  const draw = () => {
    frame = undefined;
    const { hover, label, pin } = makeBoxes();
    const under = isOn && pointer ? elementAt(pointer) : undefined;
    outline(hover, under);
    label.style.display = under ? 'block' : 'none';
    if (under) {
      const { left, top, bottom, width, height } = under.getBoundingClientRect();
      label.textContent = `${selectors.short(under)} ${Math.round(width)}×${Math.round(height)}`;
      label.style.left = `${Math.max(0, left)}px`;
      label.style.top = `${top >= 18 ? top - 18 : bottom + 2}px`;
    }
    outline(pin, isOn && pinned?.isConnected ? pinned : undefined);
  };
  const changed = () => {
    if (isOn) frame ??= requestAnimationFrame(draw);
  };
  const set = (on: boolean, hold: boolean): boolean => {
    held = hold;
    const wanted = on && window === window.top;
    if (wanted === isOn) return isOn;
    isOn = wanted;
    pinned = undefined;
    pointer = undefined;
    if (frame !== undefined) cancelAnimationFrame(frame);
    frame = undefined;
    if (!isOn && boxes) for (const box of Object.values(boxes)) box.style.display = 'none';
    return isOn;
  };

  const takes = (event: MouseEvent) => isOn && !held && event.isTrusted && event.button === 0;
  const withhold = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  return {
    set,
    changed,
    move(event: MouseEvent) {
      if (!isOn || held) return;
      pointer = { x: event.clientX, y: event.clientY };
      changed();
    },
    /** True when the press was for the picker. */
    press(event: MouseEvent): boolean {
      if (!takes(event)) return false;
      withhold(event);
      const at = { x: event.clientX, y: event.clientY };
      pinned = elementAt(at);
      if (pinned) tell(parts.describePick(pinned, at, selectors, parts));
      changed();
      return true;
    },
    /** The rest of the same press. */
    swallow(event: MouseEvent) {
      if (!takes(event)) return;
      // Without its default, a "pointerdown" would bring no "mousedown".
      if (/^pointer/.test(event.type)) event.stopImmediatePropagation();
      else withhold(event);
    },
    key(event: KeyboardEvent): boolean {
      if (!isOn || held || !event.isTrusted || event.key !== 'Escape') return false;
      withhold(event);
      set(false, held);
      tell({ k: 'pick', off: 1 });
      return true;
    },
  };
}

type Selectors = ReturnType<typeof elementSelectors>;

/** An element that the person points at, for an agent that is to find it in the page's source. Runs in the page. */
export function describePick(
  element: Element,
  at: { x: number; y: number },
  { short, full, parentOf }: Selectors,
  { clipWords, elementName, elementRole, editorIn }: SidePageParts,
): ReportedPick {
  const looks = ['font-size', 'font-weight', 'line-height', 'color', 'background-color', 'padding', 'margin'];
  const more = ['border-radius', 'gap', 'display', 'opacity', 'box-shadow'];
  const plain = ['', '0px', 'none', 'normal', 'auto', 'rgba(0, 0, 0, 0)', '400', '1', 'block', 'inline'];
  const sources = ['data-insp-path', 'data-sentry-source-file', 'data-source', 'data-file', 'data-loc'];
  const tenth = (value: number) => Math.round(10 * value) / 10;

  const box = element.getBoundingClientRect();
  const text = clipWords(element.textContent, 120);
  const role = elementRole(element, editorIn);
  const name = role || element.hasAttribute('aria-label') ? clipWords(elementName(element), 80) : '';

  const computed = getComputedStyle(element);
  const styles: Record<string, string> = {};
  const keep = (look: string) => {
    const value = computed.getPropertyValue(look);
    if (!plain.includes(value)) styles[look] = clipWords(value, 60);
  };
  for (const look of [...looks, ...more]) keep(look);
  if (element instanceof SVGElement) for (const look of ['fill', 'stroke']) keep(look);
  if (styles.stroke) keep('stroke-width');
  const borders = computed.border ? ['border'] : ['border-top', 'border-right', 'border-bottom', 'border-left'];
  for (const border of borders) if (!computed.getPropertyValue(border).startsWith('0px')) keep(border);

  let source = '';
  for (let one: Element | null = element, level = 0; one && !source && level < 12; one = parentOf(one), level++) {
    source = sources.map((hint) => one?.getAttribute(hint)).find(Boolean) ?? '';
  }
  const parents: string[] = [];
  for (let one = parentOf(element); one && parents.length < 2 && !one.matches('body, html'); one = parentOf(one)) {
    const { width, height } = one.getBoundingClientRect();
    if (width >= 1 && height >= 1) parents.push(`${short(one)} ${Math.round(width)}×${Math.round(height)}`);
  }
  const away = { top: at.y - box.top, right: box.right - at.x, bottom: box.bottom - at.y, left: at.x - box.left };
  const [edge, distance = 0] =
    Object.entries(away).sort(([, one], [, other]) => Math.abs(one) - Math.abs(other))[0] ?? [];

  return {
    k: 'pick',
    sel: clipWords(full(element), 200),
    tag: element.tagName.toLowerCase(),
    ...(role && { role }),
    ...(name && name !== text && { name }),
    ...(text && { text }),
    box: { x: tenth(box.x), y: tenth(box.y), w: tenth(box.width), h: tenth(box.height) },
    at: { x: tenth(at.x), y: tenth(at.y) },
    ...(edge && distance >= -1 && distance <= 4 && { edge }),
    st: styles,
    ...(source && { src: clipWords(source, 160) }),
    ...(parents.length > 0 && { par: parents }),
  };
}

/** Names elements as developers do. Runs in the page. */
export function elementSelectors(clip: typeof clipWords) {
  const deepest = 5;
  const mostHosts = 2;
  const isSimple = (name: string) => /^[a-z_-][\w-]*$/i.test(name);
  const tagOf = (element: Element) => element.tagName.toLowerCase();
  const idOf = ({ id }: Element) => (id.length < 48 && isSimple(id) ? `#${id}` : '');
  const classesOf = (element: Element) => [...element.classList].filter((name) => name.length < 32 && isSimple(name));
  const parentOf = (element: Element): Element | null => {
    const root = element.getRootNode();
    return element.parentElement ?? (root instanceof ShadowRoot ? root.host : null);
  };

  const short = (element: Element): string => {
    const [first] = classesOf(element);
    return tagOf(element) + (idOf(element) || (first ? `.${first}` : ''));
  };
  const partOf = (element: Element): string => {
    const id = idOf(element);
    if (id) return id;
    const classes = classesOf(element).slice(0, 2);
    const alike = [...(element.parentNode?.children ?? [])].filter(({ tagName }) => tagName === element.tagName);
    const isOne = !alike.some((one) => one !== element && classes.every((name) => one.classList.contains(name)));
    const place = isOne ? '' : `:nth-of-type(${alike.indexOf(element) + 1})`;
    return [tagOf(element), ...classes].join('.') + place;
  };
  const isUnique = (selector: string, root: Node): boolean => {
    try {
      return (root as Document).querySelectorAll(selector).length === 1;
    } catch {
      return false;
    }
  };
  const full = (element: Element, hosts = 0): string => {
    const root = element.getRootNode();
    let selector = '';
    for (let at: Element | null = element, level = 0; at && level < deepest; at = at.parentElement, level++) {
      const part = partOf(at);
      selector = selector ? `${part} > ${selector}` : part;
      if (part.startsWith('#') || isUnique(selector, root)) break;
    }
    const isInner = root instanceof ShadowRoot && hosts < mostHosts;
    return isInner ? `${full(root.host, hosts + 1)} >>> ${selector}` : selector;
  };
  /** With the element around it. */
  const near = (element: unknown): string => {
    if (!(element instanceof Element)) return '';
    const parent = parentOf(element);
    const isNamed = parent && tagOf(parent) !== 'html';
    return clip(isNamed ? `${short(parent)} > ${short(element)}` : short(element), 100);
  };
  return { short, full, near, parentOf };
}
