import { addAttachments } from '../../conversation/chat-view/composer/attach-files.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { flushDraft } from '../../data/drafts/drafts.ts';
import { heldRecordings } from '../takes/page-takes.ts';
import type { WordsPlace } from '../takes/take-journal.ts';
import { enterWords, type WordsWanted } from './enter-words.ts';
import { dictationFailedNotice } from './failed-dictation.ts';
import { flushHeldRecordings } from './send-held-recordings.ts';
import { wordsPlace } from './spoken-fields.ts';
import type { SpeechEnd } from './transcriptions.ts';
import type { DictationResult } from './words-of-take.ts';

/** Puts what came of a dictation into the composer or the field that it was for. Silence is done, too. */
export async function land(meant: WordsPlace | WordsWanted, result: DictationResult): Promise<SpeechEnd> {
  const { text, kept, lost, failed, error, landed } = result;
  // The chat may have been deleted meanwhile.
  const isThere = 'onWords' in meant || chatsById.has(meant.draft);
  const place = isThere ? meant : await wordsPlace(meant.draft);
  if (text) enterWords(place, result);
  if ('onWords' in place) {
    for (const { attachment, error: why = error ?? '' } of kept) dictationFailedNotice(attachment, place, why);
  } else {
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
  return kept.length > 0 || lost || failed ? 'left' : 'done';
}
