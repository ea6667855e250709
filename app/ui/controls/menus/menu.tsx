import '../layout/list-heading.css';
import './menu.css';
import './menu-item.css';
import { type ComponentChildren, Fragment } from 'preact';
import { useState } from 'preact/hooks';
import { IconButton } from '../button.tsx';
import { classes } from '../classes.ts';
import { Icon } from '../icon.tsx';
import { Popover, type PopoverProps, returnFocus } from '../layers/popover.tsx';
import type { MenuItem, MenuSection } from './menu-sections.ts';

interface MenuProps extends Omit<PopoverProps, 'role' | 'children' | 'onKeyDown'> {
  sections: readonly MenuSection[];
  header?: ComponentChildren;
  footer?: ComponentChildren;
}

const enabledItems = '.menu-item:enabled';

export function Menu({ sections, header, footer, class: extra, ...popover }: MenuProps) {
  const [opened, setOpened] = useState<string>();
  const shown = sections.filter(({ items }) => items.length > 0);

  function choose({ onSelect }: Pick<MenuItem, 'onSelect'>): void {
    popover.onClose();
    returnFocus(popover);
    onSelect();
  }

  return (
    <Popover {...popover} role="menu" class={classes('menu', extra)} onKeyDown={moveMenuFocus}>
      {header}
      {shown.map(({ title, folded, items }, index) => (
        <Fragment key={title ?? items[0]?.label}>
          {index > 0 && !(folded && shown[index - 1]?.folded) && <hr />}
          {title &&
            (folded ? (
              <FoldRow title={title} open={opened === title} onOpen={setOpened} />
            ) : (
              <div class="list-heading">{title}</div>
            ))}
          {(!folded || opened === title) &&
            keysOf(items).map(([key, item]) => <MenuRow key={key} item={item} choose={choose} />)}
        </Fragment>
      ))}
      {footer}
    </Popover>
  );
}

/** A row that has the focus keeps its item while others come and go: the next key is meant for that. */
function keysOf(items: readonly MenuItem[]): [key: string, item: MenuItem][] {
  const known = new Map<string, number>();
  return items.map((item) => {
    const nth = (known.get(item.label) ?? 0) + 1;
    known.set(item.label, nth);
    return [`${item.label} ${nth}`, item];
  });
}

function FoldRow({ title, open, onOpen }: { title: string; open: boolean; onOpen(title?: string): void }) {
  return (
    <div class="menu-row">
      <button
        type="button"
        class="menu-item"
        role="menuitem"
        aria-expanded={open}
        onClick={() => onOpen(open ? undefined : title)}
      >
        <span class="grow">{title}</span>
        <Icon name={open ? 'caret-down' : 'caret-right'} size={12} />
      </button>
    </div>
  );
}

function MenuRow({ item, choose }: { item: MenuItem; choose(chosen: Pick<MenuItem, 'onSelect'>): void }) {
  const { label, description, icon, lead, hint, checked, danger, disabled, more } = item;
  const meaning =
    checked === undefined
      ? ({ role: 'menuitem' } as const)
      : ({ role: 'menuitemcheckbox', 'aria-checked': checked } as const);
  return (
    <div class="menu-row">
      <button
        type="button"
        class={classes('menu-item', danger && 'danger')}
        disabled={disabled}
        onClick={() => choose(item)}
        {...meaning}
      >
        {lead ?? (icon && <Icon name={icon} />)}
        <span class="grow">
          {label}
          {description && <small>{description}</small>}
        </span>
        {hint && <kbd>{hint}</kbd>}
        {checked && <Icon name="check" size={16} />}
      </button>
      {more && (
        <IconButton
          icon={more.icon ?? 'dots-three'}
          size="small"
          role="menuitem"
          aria-haspopup="menu"
          label={more.label}
          onClick={() => choose(more)}
        />
      )}
    </div>
  );
}

/** The arrow keys go from item to item; each stands in an element of its own. */
export function moveMenuFocus(event: KeyboardEvent & { currentTarget: HTMLElement }): void {
  if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
  event.preventDefault();
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>(enabledItems)];
  const at = items.findIndex((item) => item.parentElement?.contains(document.activeElement));
  items.at(event.key === 'ArrowDown' ? (at + 1) % items.length : Math.max(at, 0) - 1)?.focus();
}
