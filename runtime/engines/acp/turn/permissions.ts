import { isAbsolute, sep } from 'node:path';
import { dropUndefined } from '../../../../common/columns.ts';
import { asObject, asObjects, asText, isPlainObject, type JsonObject, trimmed } from '../../../../common/json.ts';
import type { GateCapability } from '../../../../common/security/security-settings.ts';
import { hostOfAddress } from '../../../net/sites.ts';
import type { GateRequest } from '../../../security/gate/gate-request.ts';
import { gateStep } from '../../../security/gate/gate-step.ts';
import { stepFingerprint } from '../../../security/step-fingerprint.ts';
import type { Services } from '../../../services.ts';
import { givenText } from '../../../tools/given-text.ts';
import { commandRefusal } from '../../../tools/shell/command-refusal.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import { cancelledOutcome } from '../connection/acp-agent.ts';
import { askedHubToolName, callCommand, callPaths } from './tool-calls.ts';
import type { TurnUpdates } from './turn-updates.ts';

const optionKinds = { allow: ['allow_once', 'allow_always'], deny: ['reject_once', 'reject_always'] };

const capabilities = new Map<unknown, GateCapability>([
  ['execute', 'commands'],
  ['edit', 'write'],
  ['delete', 'write'],
  ['move', 'write'],
  ['read', 'read'],
  ['search', 'read'],
  ['fetch', 'web'],
  // Another mode is one in which the agent asks less.
  ['switch_mode', 'commands'],
]);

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

type Step = Omit<GateRequest, 'agentId' | 'runId' | 'path'> & { paths?: string[] };

/** What the gate is asked about a call of the agent's own tools; nothing for one that touches nothing. */
function acpGateRequest(call: JsonObject, cwd: string): Step | undefined {
  const kind = asText(call.kind) || 'other';
  const title = trimmed(call.title);
  const command = [callCommand(call) ?? []].flat().join(' ');
  const isSearch = (tool: string) => kind === 'search' && asText(call.toolCallId).startsWith(tool);
  const searchesWeb = isSearch('google_web_search');
  const capability = command ? 'commands' : searchesWeb ? 'web' : capabilities.get(kind);
  if (!capability) return undefined;

  const isAboutFiles = capability === 'read' || capability === 'write';
  const paths = isAboutFiles ? callPaths(call).map((path) => (isAbsolute(path) ? path : cwd + sep + path)) : [];
  const url = asText(asObject(call.rawInput).url) || /^Fetching content from: (\S+)$/.exec(title)?.[1];
  // Without an input, only title and content tell one step from another.
  const input = isPlainObject(call.rawInput) ? call.rawInput : { title, content: call.content ?? [] };
  return dropUndefined({
    capability,
    paths,
    summary: command ? `Run: ${command}` : title || `${kind} ${paths.join(', ')}`.trim(),
    given: command || (capability === 'read' ? undefined : givenText(input)),
    site: kind === 'fetch' && url ? hostOfAddress(url) : undefined,
    address: kind === 'fetch' ? url || title || 'not known' : undefined,
    series: !command && ['read', 'search', 'edit', 'fetch'].includes(kind),
    web: searchesWeb ? 'search' : undefined,
    isDeep: capability === 'read' && isSearch('') && !isSearch('list_directory') ? true : undefined,
    fingerprint: stepFingerprint(`acp:${kind}`, { ...input, paths }),
  });
}
