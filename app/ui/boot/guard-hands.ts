import { isWrittenForOthers } from '../../../common/methods/changing-methods.ts';
import { listen } from '../controls/listen.ts';
import { guardPresses } from '../controls/presses/guard-presses.ts';
import { rpc } from '../foundation/link/rpc.ts';

/** Keeps what a hand does by mistake from having an effect, and what it does without a link from being lost in silence. */
export function guardHands(): void {
  rpc.isPress = isWrittenForOthers;
  guardPresses();
  refuseStrayFiles();
  askWhatIsEntered();
}

/** The browser would open a file that is dropped where nothing takes it, in the app's place. */
function refuseStrayFiles(): void {
  for (const type of ['dragover', 'drop'] as const) {
    listen(window, type, (event) => {
      if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'none';
    });
  }
}

/**
 * A part of the page that something is dragged onto hears only that it was entered, and not yet that the thing is over it. Let go
 * there at once, it would be lost.
 */
function askWhatIsEntered(): void {
  listen(window, 'dragenter', (event) => {
    const { target, dataTransfer, clientX, clientY } = event;
    const over = new DragEvent('dragover', { bubbles: true, cancelable: true, dataTransfer, clientX, clientY });
    target?.dispatchEvent(over);
    if (over.defaultPrevented) event.preventDefault();
  });
}
