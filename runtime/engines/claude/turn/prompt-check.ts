import type { JsonObject } from '../../../../common/json.ts';
import { asObject } from '../../../../common/json.ts';
import { controlRequest } from '../input-lines.ts';

const requestId = 'prompt-check';

/** Has Claude Code ask before it gives the model a prompt: a line of ours, or one that it writes at a command's end. */
export const promptCheck = controlRequest(requestId, {
  subtype: 'initialize',
  hooks: { UserPromptSubmit: [{ hookCallbackIds: ['prompt'] }] },
});

/** The answer to that question; nothing when the line is none. */
export function answerPrompt({ type, request_id, request }: JsonObject, passes: boolean): JsonObject | undefined {
  if (type !== 'control_request' || asObject(request).subtype !== 'hook_callback') return undefined;
  const response = passes ? {} : { decision: 'block', reason: 'The turn is over.' };
  return { type: 'control_response', response: { subtype: 'success', request_id, response } };
}

/** It says only that the check is in place. */
export function isCheckSet({ type, response }: JsonObject): boolean {
  return type === 'control_response' && asObject(response).request_id === requestId;
}
