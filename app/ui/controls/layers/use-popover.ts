import { useState } from 'preact/hooks';

/** Ties a button to the `Popover` or `Menu` that it opens: spread `button` on the one, `popover` on the other. */
export function usePopover(kind: 'menu' | 'dialog' = 'menu') {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const open = anchor !== null;
  return {
    button: {
      'aria-haspopup': kind,
      'aria-expanded': open,
      onClick: (event: { currentTarget: HTMLElement }) => setAnchor(open ? null : event.currentTarget),
    },
    popover: { open, anchor, onClose: () => setAnchor(null) },
  };
}
