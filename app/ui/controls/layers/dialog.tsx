import './dialog.css';
import { type ComponentChildren, createContext } from 'preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { desktopApi } from '../../foundation/hosts.ts';
import { IconButton } from '../button.tsx';
import { classes } from '../classes.ts';
import { useLatest } from '../hooks/use-latest.ts';
import { together } from '../listen.ts';
import { confirmDialog } from './ask.ts';
import { DialogSlot } from './dialog-slot.tsx';
import { registerDialog } from './layers.ts';
import { showModal } from './show-modal.ts';

let recheck: (() => void) | undefined;

interface DialogProps {
  open: boolean;
  onClose(): void;
  title?: string;
  /** The accessible name of a dialog without a title. */
  label?: string;
  /** 400 for a question, 440 to 560 for a form. */
  width?: number;
  class?: string;
  children: ComponentChildren;
}

export const discardQuestion = {
  title: 'Discard what you wrote?',
  body: 'It is not saved yet.',
  confirmLabel: 'Discard',
  danger: true,
  // Whoever was typing may type on.
  careful: true,
};

/** The enclosing dialog's footer: null until it exists, undefined outside any dialog. */
export const FooterTarget = createContext<HTMLElement | null | undefined>(undefined);

/**
 * A modal window. The control with `autofocus` gets the focus; closing gives it back to where it was. A press beside it, Escape,
 * the cross and a step back may be slips: they take no words along. What `useDraftText` holds waits for the next time, for
 * anything else the person is asked.
 */
export function Dialog({ open, onClose, title, label, width, class: extra, children }: DialogProps) {
  const dialog = useRef<HTMLDialogElement>(null);
  const [footer, setFooter] = useState<HTMLElement | null>(null);
  const latestLeave = useLatest(leave);
  const written = useRef(new Set<HTMLTextAreaElement>());
  const asking = useRef(false);
  const pressedInside = useRef(false);

  useLayoutEffect(dimTitleBarForDialogs, []);
  useLayoutEffect(() => {
    const element = dialog.current;
    if (!open || !element) return;
    const close = showModal(element);
    return together(registerDialog({ element, close: () => latestLeave.current() }), close);
  }, [open]);

  async function leave(): Promise<void> {
    if (asking.current) return;
    if (![...written.current].some((field) => field.isConnected && field.value.trim())) return onClose();
    stay();
    asking.current = true;
    const isGivenUp = await confirmDialog(discardQuestion);
    asking.current = false;
    if (isGivenUp) onClose();
    else stay();
  }

  /** Escape closes a dialog before it asks, and sometimes the one below as well. */
  function stay(): void {
    if (!dialog.current?.open) dialog.current?.showModal();
  }

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: Escape closes a modal dialog by itself.
    <dialog
      ref={dialog}
      class={classes('dialog', extra)}
      style={width ? { '--width': `${width}px` } : undefined}
      aria-label={title ?? label}
      // The event comes late: the dialog may be showing its next content by then, or be gone and another one open.
      onClose={() => open && dialog.current?.open === false && leave()}
      // Selecting text and letting go outside is a click on the backdrop too.
      onPointerDown={(event) => (pressedInside.current = event.target !== dialog.current)}
      onClick={(event) => event.target === dialog.current && !pressedInside.current && leave()}
      onInput={({ target }) => {
        if (target instanceof HTMLTextAreaElement && !target.dataset.draft) written.current.add(target);
      }}
    >
      {open && (
        <div class="dialog-body">
          {title && (
            <header>
              <h2>{title}</h2>
              <IconButton icon="x" iconSize={18} size="small" label="Close" onClick={leave} />
            </header>
          )}
          <div class="content">
            <FooterTarget.Provider value={footer}>{children}</FooterTarget.Provider>
          </div>
          <footer ref={setFooter} />
        </div>
      )}
      {open && footer && <DialogSlot />}
    </dialog>
  );
}

/** A dialog that takes the whole screen of a phone. */
export function Sheet({ class: extra, width = 560, ...dialog }: DialogProps) {
  return <Dialog class={classes('sheet', extra)} width={width} {...dialog} />;
}

/** The desktop window's own buttons lie above the backdrop, so it dims them itself. Gives a function that checks again. */
function dimTitleBarForDialogs(): () => void {
  recheck ??= desktopApi?.setTitleBarDim ? watchDialogs() : () => {};
  return recheck;
}

function watchDialogs(): () => void {
  let sent = false;
  const check = async () => {
    // The feedback form fills the page with the buttons' own ground.
    const dim = document.querySelector('dialog.dialog[open]:not(.feedback-form)') !== null;
    if (dim === sent) return;
    sent = dim;
    try {
      await desktopApi?.setTitleBarDim?.(dim);
    } catch {
      // The next change tells it again.
    }
  };
  new MutationObserver(check).observe(document.body, { subtree: true, attributeFilter: ['open'] });
  void check();
  return () => queueMicrotask(check);
}
