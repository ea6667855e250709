import '../layers/popover.css';
import '../menus/menu.css';
import '../menus/menu-item.css';
import { createPortal } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import type { Choice } from '../choices/arrow-choice.ts';
import { classes } from '../classes.ts';
import { Icon } from '../icon.tsx';
import { registerLayer } from '../layers/layers.ts';
import { holdPopoverOpen } from '../layers/popover.tsx';
import { layerHost, showInTopLayer } from '../layers/top-layer.ts';
import { listen, together } from '../listen.ts';
import { placeList } from './place-list.ts';

export interface SelectOption<Value extends string = string> extends Choice<Value> {
  hint?: string;
}

interface OptionListProps {
  id: string;
  label: string;
  button: HTMLElement;
  options: readonly SelectOption[];
  selected: number;
  active: number;
  onActive(index: number): void;
  onCommit(index: number): void;
  onClose(): void;
}

/** The floating list of a select. The focus stays on the button, which takes the keys. */
export function OptionList({
  id,
  label,
  button,
  options,
  selected,
  active,
  onActive,
  onCommit,
  onClose,
}: OptionListProps) {
  const list = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => (list.current ? float(list.current, button, onClose) : undefined), []);
  useLayoutEffect(() => list.current?.children[active]?.scrollIntoView({ block: 'nearest' }), [active]);

  return createPortal(
    <div
      ref={list}
      id={id}
      class="popover menu"
      role="listbox"
      aria-label={label}
      tabIndex={-1}
      onMouseDown={(event) => event.preventDefault()}
    >
      {options.map((option, index) => (
        // biome-ignore lint/a11y/useKeyWithClickEvents: the button takes the keys.
        <div
          key={option.value}
          id={`${id}-${index}`}
          class={classes('menu-item', index === active && 'active')}
          role="option"
          tabIndex={-1}
          aria-selected={index === selected}
          aria-disabled={option.disabled}
          onPointerMove={() => index !== active && onActive(index)}
          onClick={() => onCommit(index)}
        >
          <span class="grow">
            {option.label}
            {option.hint && <small>{option.hint}</small>}
          </span>
          {index === selected && <Icon name="check" size={16} />}
        </div>
      ))}
    </div>,
    layerHost(button),
  );
}

function float(list: HTMLElement, button: HTMLElement, close: () => void): () => void {
  const lower = showInTopLayer(list);
  const box = button.getBoundingClientRect();
  list.style.minWidth = `${Math.round(box.width)}px`;
  const { left, top, maxHeight, above } = placeList(box, list.getBoundingClientRect(), {
    width: innerWidth,
    height: innerHeight,
  });
  Object.assign(list.style, { left: `${left}px`, top: `${top}px`, maxHeight: `${Math.ceil(maxHeight)}px` });
  list.dataset.placement = above ? 'top' : 'bottom';

  const isIn = (event: Event, element: HTMLElement) => event.composedPath().includes(element);
  // A page tells of its scrolling a moment later, when the press that followed has already opened the list.
  const isInPlace = () => button.getBoundingClientRect().top === box.top;
  return together(
    lower,
    holdPopoverOpen(button),
    registerLayer({ open: () => true, close }),
    listen(document, 'pointerdown', (event) => isIn(event, list) || isIn(event, button) || close(), { capture: true }),
    listen(document, 'scroll', (event) => isIn(event, list) || isInPlace() || close(), { capture: true }),
    listen(window, 'resize', close),
    listen(window, 'blur', close),
  );
}
