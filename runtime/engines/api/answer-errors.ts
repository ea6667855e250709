import { ModelCallError, type TokenUsage } from '../../../common/models/model-call-error.ts';
import { engineErrors } from '../contract/engine-errors.ts';

/** The stream ended before the provider said that the answer was whole. */
export function incompleteAnswer(): ModelCallError {
  return new ModelCallError(engineErrors.failed('The model response did not complete.'));
}

/** The model ran out of room for its answer. */
export function cutOffAnswer(usage: TokenUsage | undefined): ModelCallError {
  return new ModelCallError(engineErrors.failed('The model response was cut off.'), usage);
}
