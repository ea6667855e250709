import { finishInField, speakIntoField } from '../../voice/dictation/spoken-field.ts';
import { feedbackSpeech } from './feedback-speech.ts';

export const startTalk = () => speakIntoField(feedbackSpeech);
/** Resolves when all that was said is in the form. False when the person has to look first. */
export const finishTalk = () => finishInField(feedbackSpeech);
