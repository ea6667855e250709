import { addAttachments } from '../../conversation/chat-view/composer/attach-files.ts';
import { joinDictation } from '../../data/dictation/insert-dictation.ts';
import { mapSelection } from '../../data/dictation/map-selection.ts';
import { draftOf, flushDraft, updateDraft } from '../../data/drafts/drafts.ts';
import { isStored } from '../../data/files/held-recording.ts';
import { heldRecordings } from '../takes/page-takes.ts';
import type { WordsPlace } from '../takes/take-journal.ts';
import type { Transcript } from '../takes/transcript.ts';
import { flushHeldRecordings, newestForm } from './held-recordings.ts';
import type { DictationResult } from './words-of-take.ts';

/** True when words came, or silence, and nothing is left for the person to see to. */
export async function landInDraft(place: WordsPlace, result: DictationResult): Promise<boolean> {
  const { text, kept, failed, landed } = result;
  if (text) insertWords(place, result);
  if (kept.length > 0) {
    const recordings = kept.map(({ attachment }) => newestForm(attachment));
    addAttachments(place.draft, recordings);
    if (!recordings.every(isStored)) void flushHeldRecordings();
  }
  // From here on the draft outlives the page, whether or not the runtime has it.
  void flushDraft(place.draft);
  await landed();
  // On a full disk, only now there is room for the recording beside what the take has stored.
  if (kept.length > 0) await heldRecordings.writeAgain();
  return kept.length === 0 && !failed;
}

/** Where the caret stood when the dictation began, whatever was typed since. */
export function insertWords({ draft: key, text: before, caret }: WordsPlace, words: Transcript): void {
  const draft = draftOf(key);
  const selection = caret && mapSelection(before, draft.text, caret);
  const { text, marks, caret: after } = joinDictation(draft, selection, words);
  updateDraft(key, { text, marks, speech: { source: 'endpoint' } });
  if (caret?.focused) requestAnimationFrame(() => moveCaret(text, after));
}

/** Who goes on typing does so behind the new words. */
function moveCaret(text: string, caret: number): void {
  const field = document.activeElement;
  if (field instanceof HTMLTextAreaElement && field.value === text) field.setSelectionRange(caret, caret);
}
