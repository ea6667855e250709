import { joinDictation } from '../../data/dictation/insert-dictation.ts';
import { mapSelection } from '../../data/dictation/map-selection.ts';
import { typeText } from '../../data/dictation/type-text.ts';
import { draftOf, updateDraft } from '../../data/drafts/drafts.ts';
import type { WordsPlace } from '../takes/take-journal.ts';
import type { Transcript } from '../takes/transcript.ts';

/** A field that is no chat's composer. */
export interface WordsWanted {
  onWords(words: string): unknown;
  /** The draft that the words are for, whose line may be sent before they come. */
  key?: string;
}

/** All that was spoken enters its field here, at once or when it is heard again. */
export function enterWords(place: WordsPlace | WordsWanted, words: Transcript): void {
  if ('onWords' in place) place.onWords(words.text);
  else enterDraft(place, words);
}

/** Where the caret stood when the dictation began, whatever was typed since. */
function enterDraft({ draft: key, text: before, caret }: WordsPlace, words: Transcript): void {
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
