import { desktopApi } from '../../foundation/hosts.ts';

let recheck: (() => void) | undefined;

/** The desktop window's own buttons lie above the backdrop, so it dims them itself. Gives a function that checks again. */
export function dimTitleBarForDialogs(): () => void {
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
