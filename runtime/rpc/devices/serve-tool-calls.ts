import { type EachField, eachField } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asObject, asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { type GateCapability, permissionCategories } from '../../../common/security/security-settings.ts';
import { touchedPrograms } from '../../computer/tools/touched-programs.ts';
import { refuseOtherPcs } from '../../devices/tools/gate-other-pc.ts';
import { readHeld } from '../../security/gate/held-there.ts';
import type { Services } from '../../services.ts';
import { type GuestRequest, guestAgent } from '../../tools/guest-call.ts';
import type { ToolCaller } from '../../tools/tool-context.ts';
import { toolNameOf } from '../../tools/wire-names.ts';
import { TurnReader } from '../../turns/reader/turn-reader.ts';

const maxChars = 200;
const maxNameChars = 60;
const maxPeople = 100;

/** Lets agents on linked PCs run tools here, as guests whom this PC's own gate judges. */
export function serveToolCalls(services: Services): void {
  const { devices, pcs, tools } = services;
  // The person there reads in which programs a step would work, before it comes.
  devices.register('computer.programs', async (params, deviceId, signal) => {
    if (!pcs.isOwnPc(deviceId)) throw new OstrelError('forbidden', 'Only another PC of the same person is told.');
    refuseOtherPcs(services);
    const request = readRequest(params);
    const name = pcs.nameOf(deviceId) ?? '';
    const agent = guestAgent(services, request, { kind: 'pc', id: deviceId, name });
    const reader = new TurnReader(services, agent.id, undefined);
    const context = {
      services,
      agent,
      runId: '',
      callId: '',
      mode: agent.mode,
      fromPc: name,
      signal,
      status() {},
      reader,
    };
    return touchedPrograms(toolNameOf(tools, request.name), request.args, context);
  });
  devices.register('tools.call', async (params, deviceId, signal) => {
    const self = pcs.self();
    if (self?.commOnly)
      throw new OstrelError('forbidden', `${pcs.nameOf()} is communication only: no tool runs there.`);
    const name = pcs.nameOf(deviceId) ?? 'a linked PC';
    const request = readRequest(params);
    const tool = tools.get(toolNameOf(tools, request.name));
    // What a PC keeps for its own agents, such as its secrets and chats, no other PC asks for.
    if (tool && !tool.remote) throwBadRequest(`${tool.name} takes no calls from other PCs.`);
    refuseOtherPcs(services);
    // On a PC of theirs the person has read the same question, with this PC's name in it.
    const isOwn = pcs.isOwnPc(deviceId);
    const said = isOwn ? readSaid(params) : [];
    const alsoNeeds = said.length > 0 ? [] : [{ capability: 'otherPcs' } as const];
    return tools.callAsGuest(request, { kind: 'pc', id: deviceId, name }, signal, {
      alsoNeeds,
      said,
      apps: said.includes('computer') ? readApps(params) : undefined,
      held: readHeld(asObject(params).held),
      turnThere: isOwn ? readTurn(params) : undefined,
    });
  });
}

function readSaid(params: unknown): GateCapability[] {
  const given = [asObject(params).said].flat();
  return permissionCategories.filter((capability) => given.includes(capability));
}

/** One company has the same ids on all PCs of a person. */
function readTurn(params: unknown): ToolCaller['turnThere'] {
  const { agentId, conversationId, taskId } = asObject(params);
  return eachField<NonNullable<ToolCaller['turnThere']>>({
    agentId: asText(agentId),
    conversationId: asText(conversationId) || undefined,
    taskId: asText(taskId) || undefined,
  });
}

/** An older PC names none. */
function readApps(params: unknown): string[] | undefined {
  const { apps } = asObject(params);
  return Array.isArray(apps) ? apps.map(asText).filter(Boolean) : undefined;
}

function readRequest(value: unknown): GuestRequest {
  const params: JsonObject = isPlainObject(value) ? value : {};
  const { args = {} } = params;
  if (!isPlainObject(args)) throwBadRequest('args must be an object.');
  const { device: _, ...own } = args;
  const text = (field: string): string | undefined => {
    const given = params[field];
    const isShort = given === undefined || (typeof given === 'string' && given.length <= maxChars);
    return isShort ? (given as string | undefined) : throwBadRequest(`${field} must be a short string.`);
  };
  const required = (field: string) => text(field) || throwBadRequest(`${field} is required.`);
  required('runId');
  return {
    name: required('name'),
    args: own,
    agentId: required('agentId'),
    agentName: text('agentName')?.slice(0, maxNameChars),
    callId: text('callId'),
    mode: text('mode'),
    forPeople: [params.forPeople].flat().map(asText).filter(Boolean).slice(0, maxPeople),
  } satisfies EachField<GuestRequest>;
}
