import { joinDictation } from '../../data/dictation/insert-dictation.ts';
import type { SpokenField } from '../../voice/dictation/spoken-field.ts';
import { changeFeedback, feedbackDraft } from '../report/feedback-draft.ts';
import { feedbackOutbox } from '../sending/feedback-outbox.ts';

/** The form's text, spoken into. */
export const feedbackSpeech: SpokenField = {
  key: 'feedback',
  onWords(words) {
    const { text } = joinDictation({ text: feedbackDraft.peek().text }, undefined, { text: words });
    changeFeedback({ text, dictated: true });
    void feedbackOutbox.saveDraft(feedbackDraft.peek());
  },
};
