import { isWrittenForOthers } from '../../../common/methods/changing-methods.ts';
import { listen } from '../controls/listen.ts';
import { guardPresses } from '../controls/presses/guard-presses.ts';
import { rpc } from '../foundation/link/rpc.ts';

/** Keeps what a hand does by mistake from having an effect, and what it does without a link from being lost in silence. */
export function guardHands(): void {
  rpc.isPress = isWrittenForOthers;
  guardPresses();
  refuseStrayFiles();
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
