import { dictationCancelAction } from '../../voice/dictation/dictation-button.tsx';
import { finishInField, speakIntoField } from '../../voice/dictation/spoken-field.ts';
import { voiceProblem } from '../../voice/takes/voice-problem.ts';
import { feedbackSpeech } from './feedback-talk.ts';

/** Talking into the form while its key is held. */
export const holdToTalk = {
  possible: () => voiceProblem() === undefined,
  start: () => speakIntoField(feedbackSpeech),
  finish: () => finishInField(feedbackSpeech),
  cancel: () => dictationCancelAction(feedbackSpeech.key)?.run(),
};
