import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { Services } from '../../services.ts';
import type { GuestRequest } from '../../tools/guest-call.ts';
import { unsaidArguments } from '../../tools/pipeline/unsaid-arguments.ts';
import { toolNameOf } from '../../tools/wire-names.ts';
import { gateOtherPc } from './gate-other-pc.ts';

const maxChars = 200;
const maxNameChars = 60;
const maxPeople = 100;

/** Lets agents on linked PCs run tools here, as guests whom this PC's own gate judges. */
export function serveToolCalls(services: Services): void {
  const { devices, pcs, tools } = services;
  devices.register('tools.call', async (params, deviceId, signal) => {
    const self = pcs.self();
    if (self?.commOnly) throw new OstrelError('forbidden', `${self.name} is communication only: no tool runs there.`);
    const name = pcs.store.get(deviceId)?.name ?? 'a linked PC';
    const request = readRequest(params);
    const { agentId, agentName, args } = request;
    const step = { name: request.name, args };
    const summary = `Run ${request.name}`;
    const tool = tools.get(toolNameOf(tools, request.name));
    // What a PC keeps for its own agents, such as its secrets and chats, no other PC asks for.
    if (tool && !tool.remote) throwBadRequest(`${tool.name} takes no calls from other PCs.`);
    const given = tool && unsaidArguments(tool, args, summary);
    await gateOtherPc(services, { agentId: `${deviceId}:${agentId}`, agentName, summary, given, step, signal }, name);
    return tools.callAsGuest(request, { kind: 'pc', id: deviceId, name }, signal);
  });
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
  };
}
