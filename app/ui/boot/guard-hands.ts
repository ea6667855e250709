import { guardPresses } from '../controls/presses/guard-presses.ts';
import { refuseStrayFiles } from './refuse-stray-files.ts';

/** Keeps what a hand does by mistake from having an effect. */
export function guardHands(): void {
  guardPresses();
  refuseStrayFiles();
}
