import { ModelCallError, type TokenUsage } from '../../../common/models/model-call-error.ts';
import { engineErrors } from '../contract/engine-errors.ts';

const cutOffTexts = {
  length: 'The answer was cut off: it reached the most that this model writes at once.',
  filter: 'The answer was ended by the content filter of the model’s provider.',
  refusal: 'The model declined this request.',
  lost: 'The answer was cut off: the model’s server ended it early.',
};

export type CutOffCause = keyof typeof cutOffTexts;

/** The stream ended before the provider said that the answer was whole, and nothing had been written. */
export function incompleteAnswer(): ModelCallError {
  return new ModelCallError(engineErrors.failed('The model response did not complete.'));
}

/** The answer ended before it was whole. What was written of it stays, so it is not simply asked for again. */
export function cutOffAnswer(cause: CutOffCause, usage: TokenUsage | undefined): ModelCallError {
  const code = cause === 'refusal' ? 'forbidden' : 'internal';
  return new ModelCallError({ code, message: cutOffTexts[cause], details: { cutOff: true } }, usage);
}
