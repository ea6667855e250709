import { IconButton } from '../../controls/button.tsx';
import { desktopApi } from '../../foundation/hosts.ts';
import { feedbackFormOpen } from '../../foundation/page-signals.ts';
import { osName } from '../../foundation/platform.ts';
import { feedbackPress } from './feedback-press.ts';

const shortcut = desktopApi?.onFeedbackKey && `${osName === 'mac' ? 'Meta' : 'Control'}+Shift+F`;

/** The megaphone: a tap opens the form, or closes it. */
export function FeedbackKey({ iconSize = 18 }: { iconSize?: number }) {
  const open = feedbackFormOpen.value;

  function start(event: PointerEvent & { currentTarget: HTMLElement }): void {
    if (event.button !== 0) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    feedbackPress.down(event.currentTarget);
  }

  return (
    <IconButton
      class="frame-header-button"
      icon="megaphone"
      iconSize={iconSize}
      label="Feedback"
      aria-haspopup="dialog"
      aria-expanded={open}
      aria-keyshortcuts={shortcut}
      data-keeps-popovers
      pressed={open}
      onPointerDown={start}
      onPointerUp={() => feedbackPress.up()}
      onPointerCancel={() => feedbackPress.cancel()}
      onContextMenu={(event) => event.preventDefault()}
      // A click without a pointer is a press of Enter or Space.
      onClick={({ detail }) => detail === 0 && feedbackPress.key()}
    />
  );
}
