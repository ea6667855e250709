import type { ReportedPick } from './side-page.ts';
import type { SidePageParts } from './side-page-script.ts';

interface PickerTools {
  selectors: ReturnType<SidePageParts['elementSelectors']>;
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
