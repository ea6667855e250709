import { addAttachments } from '../../conversation/chat-view/composer/attach-files.ts';
import { joinDictation } from '../../data/dictation/insert-dictation.ts';
import { mapSelection } from '../../data/dictation/map-selection.ts';
import { typeText } from '../../data/dictation/type-text.ts';
import { draftOf, flushDraft, updateDraft } from '../../data/drafts/drafts.ts';
import { heldRecordings } from '../takes/page-takes.ts';
import type { WordsPlace } from '../takes/take-journal.ts';
import type { Transcript } from '../takes/transcript.ts';
import { dictationFailedNotice, type WordsWanted } from './failed-dictation.ts';
import { flushHeldRecordings } from './send-held-recordings.ts';
import type { DictationResult } from './words-of-take.ts';

/**
 * Puts what came of a dictation into the composer or the field that it was for. True when words came, or silence, and nothing is
 * left for the person to see to.
 */
export async function land(place: WordsPlace | WordsWanted, result: DictationResult): Promise<boolean> {
  const { text, kept, failed, error, landed } = result;
  if ('onWords' in place) {
    if (text) place.onWords(text);
    for (const { attachment, error: why = error ?? '' } of kept) dictationFailedNotice(attachment, place, why);
  } else {
    if (text) insertWords(place, result);
    const recordings = kept.map(({ attachment }) => attachment);
    if (recordings.length > 0) addAttachments(place.draft, recordings);
    // From here on the draft outlives the page, whether or not the runtime has it.
    void flushDraft(place.draft);
  }
  await landed();
  if (kept.length > 0) {
    // On a full disk, only now there is room for the recording beside what the take has stored.
    await heldRecordings.writeAgain();
    void flushHeldRecordings();
  }
  return kept.length === 0 && !failed;
}

/** Where the caret stood when the dictation began, whatever was typed since. */
export function insertWords({ draft: key, text: before, caret }: WordsPlace, words: Transcript): void {
  const draft = draftOf(key);
  const selection = caret && mapSelection(before, draft.text, caret);
  const { text, marks, caret: after } = joinDictation(draft, selection, words);
  const field = document.activeElement;
  if (field instanceof HTMLTextAreaElement && field.dataset.draft === key && field.value === draft.text) {
    const { selectionStart: start, selectionEnd: end } = field;
    // Who has gone on elsewhere in the text stays there. Others go on behind the new words.
    const hasMoved = start !== selection?.start || end !== selection.end;
    const stays = hasMoved ? mapSelection(draft.text, text, { start, end }) : undefined;
    typeText(field, text, stays ?? { start: after, end: after });
  }
  updateDraft(key, { text, marks, speech: { source: 'endpoint' } });
}
