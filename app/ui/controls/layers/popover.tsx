import './popover.css';
import { type ComponentChildren, createPortal } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { classes } from '../classes.ts';
import { useLatest } from '../hooks/use-latest.ts';
import { closestTo, listen, together } from '../listen.ts';
import { enlist, registerLayer } from './layers.ts';
import { type Placement, placePopover } from './place-popover.ts';
import { layerHost, showInTopLayer } from './top-layer.ts';

export interface PopoverProps {
  open: boolean;
  anchor: HTMLElement | null;
  /** The element whose left or right edge the panel lines up with; the anchor otherwise. */
  align?: HTMLElement | null;
  placement?: Placement;
  onClose(): void;
  /** The anchor when absent; null leaves the focus alone. */
  returnFocusTo?: HTMLElement | null;
  role?: 'dialog' | 'menu' | 'listbox';
  label: string;
  class?: string;
  width?: number;
  onKeyDown?(event: KeyboardEvent & { currentTarget: HTMLElement }): void;
  children?: ComponentChildren;
}

type PanelProps = PopoverProps & { anchor: HTMLElement };

const popoverAnchors: HTMLElement[] = [];

/** The one floating panel: it stays on screen, and closes by Escape or a press outside. */
export function Popover({ anchor, ...props }: PopoverProps) {
  return props.open && anchor ? createPortal(<Panel anchor={anchor} {...props} />, layerHost(anchor)) : null;
}

export function returnFocus({ anchor, returnFocusTo = anchor }: Pick<PopoverProps, 'anchor' | 'returnFocusTo'>): void {
  if (returnFocusTo?.isConnected) returnFocusTo.focus({ preventScroll: true });
}

function Panel(props: PanelProps) {
  const {
    anchor,
    align,
    placement = 'bottom-start',
    role = 'dialog',
    label,
    class: extra,
    width,
    onKeyDown,
    children,
  } = props;
  const panel = useRef<HTMLDivElement>(null);
  const latest = useLatest(props);

  useLayoutEffect(() => {
    const element = panel.current;
    if (!element) return;
    const lower = showInTopLayer(element);
    firstFocus(element, anchor)?.focus({ preventScroll: true });
    return together(lower, closeOnDemand(element, latest), holdPopoverOpen(anchor));
  }, [anchor]);
  useLayoutEffect(
    () => (panel.current ? keepPlaced(panel.current, placement, anchor, align ?? anchor) : undefined),
    [anchor, align, placement],
  );

  const meaning = { role, 'aria-label': label, onKeyDown };
  return (
    <div
      ref={panel}
      class={classes('popover', extra)}
      style={{ width: width && `${width}px` }}
      tabIndex={-1}
      {...meaning}
    >
      {children}
    </div>
  );
}

/** The panel stands at the end of the page, where Tab would not find it. A field that it belongs to keeps the focus. */
function firstFocus(panel: HTMLElement, anchor: HTMLElement): HTMLElement | null {
  if (panel.role === 'menu') return panel.querySelector('.menu-item:enabled') ?? panel;
  return panel.role === 'dialog' && anchor.matches('button:focus') ? panel : null;
}

function keepPlaced(panel: HTMLElement, placement: Placement, anchor: HTMLElement, align: HTMLElement): () => void {
  const place = () => {
    const viewport = { width: innerWidth, height: innerHeight };
    const { left, top } = placePopover(
      placement,
      anchor.getBoundingClientRect(),
      align.getBoundingClientRect(),
      panel.getBoundingClientRect(),
      viewport,
    );
    Object.assign(panel.style, { left: `${left}px`, top: `${top}px` });
  };
  place();
  const observer = new ResizeObserver(place);
  observer.observe(panel);
  return together(() => observer.disconnect(), listen(window, 'resize', place));
}

function closeOnDemand(panel: HTMLElement, props: { readonly current: PanelProps }): () => void {
  const isInnermost = () => !popoverAnchors.some((anchor) => panel.contains(anchor));

  function onPress(event: PointerEvent): void {
    const path = event.composedPath();
    const inside =
      path.includes(panel) || path.includes(props.current.anchor) || closestTo(event, '[data-keeps-popovers]');
    if (inside || !isInnermost()) return;
    if (event.pointerType !== 'mouse') eatClicksAfterTouch();
    props.current.onClose();
  }

  function onKey(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || !isInnermost()) return;
    const focusedDialog = document.activeElement?.closest('dialog[open]');
    if (focusedDialog && focusedDialog !== panel.closest('dialog')) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    props.current.onClose();
    returnFocus(props.current);
  }

  return together(
    registerLayer({ open: isInnermost, close: () => props.current.onClose() }),
    listen(document, 'pointerdown', onPress, { capture: true }),
    listen(document, 'keydown', onKey, { capture: true }),
  );
}

/** While something floats beside this element, the popover around it stays open. */
export function holdPopoverOpen(anchor: HTMLElement): () => void {
  return enlist(popoverAnchors, anchor);
}

const trapMs = 800;

/** Keeps the tap that closed a popover from also acting on what lay beneath it. */
function eatClicksAfterTouch(): void {
  const since = performance.now();
  const eat = (event: Event) => {
    if (performance.now() - since > trapMs) return stop();
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.type === 'click') stop();
  };
  const stop = together(
    ...(['mousedown', 'mouseup', 'click'] as const).map((name) => listen(window, name, eat, { capture: true })),
    listen(window, 'pointerdown', () => stop(), { capture: true }),
  );
}
