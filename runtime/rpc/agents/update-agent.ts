import { OstrelError } from '../../../common/errors.ts';
import { rejectUnknownParams } from '../../../common/fields/params.ts';
import { isFileId } from '../../../common/ids.ts';
import { isPlainObject } from '../../../common/json.ts';
import { type AgentPatch, agentPatchKeys } from '../../../common/methods/agents.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { isConflict } from '../../../common/text/normalize-text.ts';
import type { AgentChanges } from '../../org/agents/agent-edit.ts';
import type { Writer } from '../../prompts/agent-core/others-text.ts';
import type { Services } from '../../services.ts';
import { unreachableRefusal } from '../../sync/unreachable-refusal.ts';
import { refuseOnCompanyAgent } from '../../visibility/company-agents.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';
import { agentForCaller } from './agents.ts';
import { guardPersonalAgent } from './guard-personal-agent.ts';

/** Of an agent that works for the owner personally, no colleague changes these. Of any other, a CEO changes all. */
const fixedInPersonalAgents = [
  'instructions',
  'mode',
  'skills',
  'managerId',
  'spaceId',
  'deviceId',
] as const satisfies (keyof AgentPatch)[];

export const updateAgent: Handler<'agents.update'> = (params, context) => {
  const { services } = context;
  const caller = chatCallerOf(context);
  const { id } = params;
  refuseOnCompanyAgent(services, id);
  const patch = { ...params.patch };
  if (caller.colleague && fixedInPersonalAgents.some((field) => field in patch))
    guardPersonalAgent(services, caller.id, id);
  if (typeof patch.managerId === 'string') patch.managerId = caller.real(patch.managerId);
  rejectUnknownParams(patch, agentPatchKeys, 'patch');
  const by = callingAgentId(context.scope) ? 'agent' : caller.colleague ? 'others' : 'owner';
  return agentForCaller(caller, applyAgentUpdate(services, id, { patch, by, base: params.base?.instructions }));
};

function applyAgentUpdate(
  services: Services,
  id: string,
  { patch, by, base }: { patch: AgentChanges; by: Writer; base?: string },
): Agent {
  const { agents } = services;
  const before = agents.require(id);
  const { instructions } = patch;
  const current = () => agents.instructions(id, by === 'others' ? by : 'owner');
  if (base !== undefined && typeof instructions === 'string' && isConflict(current(), base, instructions)) {
    throw new OstrelError(
      'conflict',
      'The instructions changed while you were editing (in SYSTEM.md or another edit). Load the new text and save again.',
    );
  }
  checkAvatarImage(services, patch.avatar);
  const place = typeof patch.deviceId === 'string' ? { deviceId: checkHomePc(services, before, patch.deviceId) } : {};
  return agents.update(id, { ...patch, ...place }, by);
}

function checkAvatarImage({ files }: Services, avatar: unknown): void {
  if (!isPlainObject(avatar) || avatar.kind !== 'image') return;
  const fileId = String(avatar.value);
  const file = isFileId(fileId) ? files.get(fileId) : undefined;
  if (!file?.mime.startsWith('image/')) throw patchError('avatar', 'Choose an uploaded image for the avatar.');
}

/** The device to store: none for this PC. */
function checkHomePc(services: Services, agent: Agent, deviceId: string): string | undefined {
  if (services.pcs.isThisPc(deviceId)) return undefined;
  if (!services.pcs.linked().some(({ id }) => id === deviceId)) {
    throw patchError('deviceId', 'Choose this PC or a linked PC.');
  }
  const refusal = unreachableRefusal(services, agent, deviceId);
  if (refusal) throw patchError('deviceId', refusal, 'unavailable');
  return deviceId;
}

function patchError(key: string, message: string, code: OstrelError['code'] = 'bad_request'): OstrelError {
  return new OstrelError(code, message, { details: { param: `patch.${key}` } });
}
