import { confirmDialog } from '../../controls/layers/ask.ts';
import { KeptTake } from '../../data/storage/take-store.ts';
import { discardHeld } from './tell-of-recordings.ts';

/** False when the person would rather keep what they have recorded there, and not sent. */
export async function giveUpRecording(draftKey: string): Promise<boolean> {
  if (!(await KeptTake.isThere(draftKey).catch(() => false))) return true;
  const question = { title: 'Discard recording?', body: 'It has not been sent yet.', confirmLabel: 'Discard' };
  if (!(await confirmDialog({ ...question, danger: true }))) return false;
  discardHeld(draftKey);
  await KeptTake.dropAll(draftKey).catch(() => {});
  return true;
}
