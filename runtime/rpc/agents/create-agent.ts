import { OstrelError } from '../../../common/errors.ts';
import { type Params, readOptionalId, readOptionalString } from '../../../common/fields/params.ts';
import { isHumanId, isPersonId } from '../../../common/ids.ts';
import { instructionsMax } from '../../../common/org/instruction-sections.ts';
import { homeMax } from '../../../common/records/agent-folder-info.ts';
import type { NewAgent } from '../../org/agents/new-agent.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { is, nullable, takesOnly } from '../schema.ts';
import { agentForCaller } from './agent-for-caller.ts';

const createParams = takesOnly('Hires an agent, from a template or from nothing.', {
  name: nullable(is.text()),
  template: nullable(is.text()),
  role: nullable(is.text()),
  managerId: nullable(is.id),
  spaceId: nullable(is.id),
  instructions: nullable(is.text()),
  mode: nullable(is.text()),
  home: nullable(is.text()),
});

export function addCreateAgent(registry: RpcRegistry): void {
  registry.add('agents.create', { agent: 'team', person: 'ceo', params: createParams }, (params, context) => {
    const { org, db } = context.services;
    const caller = chatCallerOf(context);
    const input = readNewAgent(params, caller.id);
    if (input.home !== undefined && context.scope.kind !== 'owner') {
      throw new OstrelError('forbidden', 'Choose the home folder in the app on this PC.');
    }
    if (!caller.person) return org.create(input);

    // Only an agent can be named as manager of a hire; a person takes over in a second step, or the hire is undone.
    const managerId = input.managerId && caller.real(input.managerId);
    const agent = db.tx(() => {
      const hired = org.create({ ...input, managerId: isHumanId(managerId) ? undefined : managerId });
      return isPersonId(managerId) ? org.update(hired.id, { managerId }) : hired;
    });
    return agentForCaller(caller, agent);
  });
}

function readNewAgent(params: Params, createdBy: string): NewAgent {
  return {
    name: readOptionalString(params, 'name', { max: 80 }),
    template: readOptionalString(params, 'template', { max: 80 }),
    role: readOptionalString(params, 'role', { max: 80, allowEmpty: true }),
    managerId: readOptionalId(params, 'managerId'),
    spaceId: readOptionalId(params, 'spaceId'),
    instructions: readOptionalString(params, 'instructions', {
      max: instructionsMax,
      multiline: true,
      allowEmpty: true,
    }),
    mode: readOptionalString(params, 'mode', { max: 60 }),
    home: readOptionalString(params, 'home', { max: homeMax }),
    createdBy,
  };
}
