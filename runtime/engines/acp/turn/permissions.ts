import type { JsonObject } from '../../../../common/json.ts';
import { asObject, asObjects, asText } from '../../../../common/json.ts';
import { gateStep } from '../../../security/gate/gate-step.ts';
import type { Services } from '../../../services.ts';
import { commandRefusal } from '../../../tools/shell/command-refusal.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import { cancelledOutcome } from '../connection/acp-agent.ts';
import { acpGateRequest } from './gate-request.ts';
import { askedHubToolName, callCommand, callPaths } from './tool-calls.ts';
import type { TurnUpdates } from './turn-updates.ts';

const optionKinds = { allow: ['allow_once', 'allow_always'], deny: ['reject_once', 'reject_always'] };

/** Answers the agent's question whether a call may run. */
export async function answerPermission(
  services: Services,
  request: EngineRequest,
  turn: { cwd: string; updates: TurnUpdates },
  params: JsonObject,
): Promise<JsonObject> {
  const options = asObjects(params.options);
  if (request.signal.aborted) return cancelledOutcome;
  const call = turn.updates.described(asObject(params.toolCall));
  const hubTool = askedHubToolName(call, options);
  // The runtime's tools pass the gate in their own pipeline.
  if (hubTool) turn.updates.hubCalls.set(asText(call.toolCallId), hubTool);
  const allowed = hubTool || (await allowsOwnCall(services, request, call, turn.cwd));
  return request.signal.aborted ? cancelledOutcome : acpPermissionOutcome(options, allowed ? 'allow' : 'deny');
}

async function allowsOwnCall(services: Services, request: EngineRequest, call: JsonObject, cwd: string) {
  const { agentId, runId, signal, readOnly, mcp, tools, input } = request;
  const paths = callPaths(call);
  const isAttached = (path: string) => input.some((item) => item.type !== 'text' && item.path === path);
  if (call.kind === 'read' && paths.length > 0 && paths.every(isAttached)) return true;
  // A run that is offered none of the runtime's tools is no agent's turn: nobody could be asked for it.
  if (readOnly || (!mcp && tools.length === 0)) return false;
  const command = callCommand(call);
  if (command && commandRefusal(services, command, { cwd })) return false;
  const step = acpGateRequest(call, cwd);
  return !step || (await gateStep(services.security, { ...step, cwd, agentId, runId, signal })).ok;
}

function acpPermissionOutcome(options: JsonObject[], verdict: keyof typeof optionKinds): JsonObject {
  const [option] = optionKinds[verdict].flatMap((wanted) => options.filter(({ kind }) => kind === wanted));
  return option ? { outcome: { outcome: 'selected', optionId: option.optionId } } : cancelledOutcome;
}
