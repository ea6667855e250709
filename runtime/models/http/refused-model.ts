import { dropUndefined } from '../../../common/columns.ts';
import type { ErrorData } from '../../../common/errors.ts';
import { asText } from '../../../common/json.ts';

/**
 * A service's own sentence begins the message; what it quotes, words of the person or an agent among them, comes later and
 * decides nothing. Gateways put the names of their errors in front.
 */
function sentences(...beginnings: string[]): RegExp {
  return new RegExp(String.raw`^(?:[\w.]*(?:error|exception)[: -]+){0,3}(?:${beginnings.join('|')})`, 'i');
}

/** How services say that they have no such model, or none for this key. */
export const noSuchModel = sentences(
  '(?:model_not_found|model_decommissioned|model_permission_blocked\\w*|invalid_model|Model\\.AccessDenied)$',
  '(?:the |this )?(?:requested )?model (?:\\S+ )?(?:(?:is |was )?not (?:found|exist)|does not exist|has been de\\w+ed)\\b',
  'Not found the model\\b',
  '(?:Project \\S+|You|Your \\w+|This \\w+) do(?:es)? not have access to (?:the )?model\\b',
  'Your API key does not have permission to use the specified resource',
  'model: \\S+$|Invalid model(?:$|:| [\'"`]| (?:name|id|identifier)\\b)|\\S+ is not a valid model ID|Model is not available',
  // It says the same of parameters that no endpoint takes, which is no matter of the model.
  'No endpoints (?:found|available) (?:for|matching your)\\b|No allowed providers are available',
  'models/\\S+ is not found|This model (?:\\S+ )?is no longer available',
  'The \\S+ model is not supported when using Codex|There.s an issue with the selected model\\b',
);

/** How a server of the person's own says that it has the model and cannot run it now. */
export const cannotLoad = sentences(
  'model (?:requires more system memory|failed to load)|Model loading was stopped',
  'No models? (?:(?:is|are) )?loaded|(?:failed to load|unable to load|error loading) (?:the )?model\\b',
  '(?:llama )?runner process has terminated|(?:CUDA (?:error: )?|cudaMalloc failed: )?out of memory',
);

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

/** What a coding agent says of its plan's refusal; nothing where that is about something else. */
export function refusalByPlan(...said: (string | undefined)[]): ErrorData | undefined {
  if (!said.some((words) => words && noSuchModel.test(words))) return undefined;
  return notInThisSignIn();
}

export function notInThisSignIn(): ErrorData {
  return refusedModel('this sign-in does not offer it. Choose another model');
}

/** Why, where the failure is one of the model on that account. */
export function refusalOfModel(error: Pick<ErrorData, 'details'> | undefined): string | undefined {
  return asText(error?.details?.refused) || undefined;
}
