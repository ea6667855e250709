import { errorText, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { raceAbort } from '../../../common/race-abort.ts';
import { heldHere } from '../../security/gate/held-there.ts';
import type { Services } from '../../services.ts';
import { wordsOfTurn } from '../../turns/input/words-of.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import type { GuestRequest } from '../guest-call.ts';
import type { Passed } from '../pipeline/pass-gate.ts';
import type { ToolContext } from '../tool-context.ts';
import { errorResult, type ToolCallResult, toToolResult } from '../tool-result.ts';
import { type NumberedPc, pcByNumber } from './pc-by-number.ts';

/** Nothing when the call is for this PC. */
export function otherPcOf(device: unknown, { services, runId, fromPc }: ToolContext): NumberedPc | undefined {
  if (device === undefined) return undefined;
  const pc = pcByNumber(services, device, runId);
  if ('error' in pc) throwBadRequest(pc.error);
  if (pc.self) return undefined;
  if (fromPc) throwBadRequest('A call that came from another PC takes no other device.');
  return pc;
}

/** The other PC's own gate decides too; `said` spares the person the same question there. When the link fails in the middle, nobody here knows whether the step ran. */
export async function callOnOtherPc(
  pc: NumberedPc,
  name: string,
  args: JsonObject,
  { said, yes }: Passed,
  context: ToolContext,
): Promise<ToolCallResult> {
  const { services, agent, runId, callId, conversationId, taskId, mode, signal } = context;
  const from = { agentId: agent.id, agentName: agent.name, runId, callId, conversationId, taskId, mode };
  const { apps } = yes.named ?? {};
  const rights = { held: heldHere(context), ...(said && { said, apps }), ...forPeopleOf(services, runId) };
  const request = { name, args, ...from, ...rights };
  try {
    return toToolResult(await raceAbort(signal, services.devices.call(pc.id, 'tools.call', request, { signal })));
  } catch (error) {
    // One that is there refuses again, however often it is "back".
    const isAway =
      didNotRun(error) &&
      error.code === 'unavailable' &&
      error.details?.reachable === false &&
      !services.devices.isOnline(pc.id);
    const willHear =
      isAway &&
      services.tools.backWaker.wakeWhenBack(pc.id, {
        agentId: agent.id,
        conversationId,
        taskId,
        wokenBy: wordsOfTurn(services, runId),
      });
    return remoteFailure(error, willHear ? ' I hear it here when it is back.' : '');
  }
}

/** For the gate there: whom the turn works for, when that is not the owner. */
export function forPeopleOf(services: Services, runId: string): Pick<GuestRequest, 'forPeople'> {
  const people = colleaguesBehind(services, runId);
  return people.length > 0 ? { forPeople: people } : {};
}

/** Unless the call surely did not run, nobody here knows whether it had its effect. */
export function remoteFailure(error: unknown, tail = ''): ToolCallResult {
  const result = errorResult(errorText(error) + tail);
  return didNotRun(error) ? result : { ...result, effect: { status: 'unknown' } };
}

function didNotRun(error: unknown): error is OstrelError {
  if (!(error instanceof OstrelError)) return false;
  const { code, details = {} } = error;
  return details.reachable === false || code === 'forbidden' || code === 'bad_request';
}
