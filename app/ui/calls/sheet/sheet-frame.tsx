import './sheet-frame.css';
import type { ComponentChildren } from 'preact';
import { useLayoutEffect } from 'preact/hooks';
import { IconButton } from '../../controls/button.tsx';
import { useLatest } from '../../controls/hooks/use-latest.ts';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { Popover } from '../../controls/layers/popover.tsx';
import { closestTo, listen } from '../../controls/listen.ts';
import { compactLayout } from '../../foundation/layout.ts';

export interface SheetProps {
  open: boolean;
  anchor: HTMLElement | null;
  onClose(): void;
}

interface SheetFrameProps extends SheetProps {
  title: string;
  /** Enter, unless some control has the focus. */
  onEnter?(): void;
  children: ComponentChildren;
}

const controls = 'button, a, input, textarea, select, [contenteditable], [role="menu"]';

/** Stands at its button, and on a phone at the bottom of the screen. */
export function SheetFrame({ open, anchor, onClose, title, onEnter, children }: SheetFrameProps) {
  const latestEnter = useLatest(onEnter);
  useLayoutEffect(() => {
    if (!open) return undefined;
    return listen(document, 'keydown', (event) => {
      if (event.key !== 'Enter' || event.shiftKey || closestTo(event, controls)) return;
      event.preventDefault();
      latestEnter.current?.();
    });
  }, [open]);

  if (compactLayout.value)
    return (
      <Dialog open={open} onClose={onClose} title={title} class="call-sheet">
        {children}
      </Dialog>
    );
  // In the sidebar it lines up with that, which is narrower.
  const sidebar = anchor?.closest<HTMLElement>('.sidebar');
  return (
    <Popover
      open={open}
      anchor={anchor}
      onClose={onClose}
      label={title}
      placement={sidebar ? 'bottom-start' : 'bottom-end'}
      align={sidebar}
      width={360}
      class="call-sheet"
    >
      <header>
        <h2 class="ellipsis">{title}</h2>
        <IconButton icon="x" iconSize={14} size="small" label="Close" onClick={onClose} />
      </header>
      {children}
    </Popover>
  );
}
