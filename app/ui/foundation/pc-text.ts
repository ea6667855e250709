import { signal } from '@preact/signals';
import { seenFromElsewhere } from '../../../common/text/seen-from-elsewhere.ts';
import { isOnPc } from './platform.ts';

/** Of the PC that this page belongs to. Its owner alone is told. */
export const pcName = signal<string | undefined>(undefined);

/** "Stays on this PC", as it is true for whoever reads it: in a browser or on a phone, this PC is another. */
export function pcText(text: string): string {
  return isOnPc ? text : seenFromElsewhere(text, pcName.value);
}
