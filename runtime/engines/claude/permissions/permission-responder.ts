import type { JsonObject } from '../../../../common/json.ts';
import { asObject } from '../../../../common/json.ts';
import { uncheckedStepText } from '../../../security/gate/gate-step.ts';
import type { ClaudePermissions } from './claude-permissions.ts';

/** Carries a turn's permission requests to `answer`. The function it gives says whether an output line was its own. */
export function permissionResponder(
  write: (line: JsonObject) => void,
  answer: ClaudePermissions['answer'],
  signal: AbortSignal,
): (line: JsonObject) => boolean {
  const waiting = new Map<unknown, AbortController>();

  async function respond(id: unknown, request: JsonObject): Promise<void> {
    const cancel = new AbortController();
    waiting.set(id, cancel);
    const response = await answer(request, AbortSignal.any([signal, cancel.signal])).catch(() => ({
      behavior: 'deny',
      message: uncheckedStepText,
    }));
    if (waiting.delete(id))
      write({ type: 'control_response', response: { subtype: 'success', request_id: id, response } });
  }

  return ({ type, request_id: id, request }) => {
    if (type === 'control_cancel_request') {
      waiting.get(id)?.abort();
      waiting.delete(id);
      return true;
    }
    const asks = type === 'control_request' && asObject(request).subtype === 'can_use_tool';
    if (asks) void respond(id, asObject(request));
    return asks;
  };
}
