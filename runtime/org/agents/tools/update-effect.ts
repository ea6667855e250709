import { attempt } from '../../../../common/attempt.ts';
import { humanId } from '../../../../common/ids.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { joined } from '../../../../common/text/wording.ts';
import { displayNameOf } from '../../../tools/chat-context.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import type { ToolEffect } from '../../../tools/tool-effect.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { pcLabel } from './agent-pcs.ts';
import type { AgentUpdateArgs } from './update-fields.ts';

export function agentUpdateEffect(args: AgentUpdateArgs, context: ToolContext): ToolEffect {
  const { services } = context;
  const { mode, device, homes, managerId, spaceId, home, reason } = args;
  const id = args.agentId || context.agent.id;
  const folder = home?.trim() && (attempt(() => services.agentCore.resolveHome(home)) ?? home);
  const parts = joined(', ', [
    mode && `mode ${mode}`,
    device !== undefined && `works on ${pcLabel(services, device)}`,
    homes && `at home on ${homes.map((number) => pcLabel(services, number)).join(', ') || 'all of my PCs'}`,
    managerId !== undefined && `reports to ${memberDisplayName(services, managerId || humanId)}`,
    spaceId && `moves to ${services.agents.spaces.get(spaceId)?.name ?? spaceId}`,
    home !== undefined && (folder ? `home project ${folder}` : 'no home project'),
  ]);
  const summary = joined(': ', [`Update agent ${displayNameOf(context, id)}`, parts]);
  return reversibleEffect(joined(' ', [summary, reason && `(${cutText(reason, 160)})`]), folder || id);
}
