import { dropUndefined } from '../../../common/columns.ts';
import type { ErrorData } from '../../../common/errors.ts';
import { asText } from '../../../common/json.ts';

/** How services say that they have no such model, or none for this key. */
export const noSuchModel = new RegExp(
  [
    'model_not_found|model_decommissioned|model_permission_blocked|^invalid_model$|^Model\\.AccessDenied$',
    '\\bmodel\\b.*\\bdoes not exist\\b|\\bmodel (?:.* )?not (?:found|exist)\\b|^Not found the model\\b',
    'does not have access to (?:the )?model\\b|permission to use the specified resource',
    '^model: \\S+$|^Invalid model\\b|is not a valid model ID|^Model is not available',
    '^No (?:endpoints found|allowed providers are available)',
    '^models/\\S+ is not found|is no longer available to new users',
    'model is not supported when using Codex',
  ].join('|'),
  'i',
);

/** How a server of the person's own says that it has the model and cannot run it now. */
export const cannotLoad =
  /requires more system memory|insufficient system resources|^No models? (?:(?:is|are) )?loaded|failed to load model|unable to load model|runner process has terminated|out of memory/i;

/**
 * The account cannot run this model; its others may answer, and so may other accounts with the same one. `why` goes on
 * after "cannot run now:". With a wait it concerns the moment only.
 */
export function refusedModel(why: string, retryAfterMs?: number): ErrorData {
  const message = `This model cannot run now: ${why}.`;
  return dropUndefined({ code: 'bad_request', message, retryAfterMs, details: { refused: why } });
}

/** The provider has no such model, or has it for others. */
export function notForThisKey(): ErrorData {
  return refusedModel('its provider does not offer it to this key. Allow it there, or choose another model');
}

/** Why, where the failure is one of the model on that account. */
export function refusalOfModel(error: Pick<ErrorData, 'details'> | undefined): string | undefined {
  return asText(error?.details?.refused) || undefined;
}
