import type { LiveCallState } from '../../../../common/records/call.ts';
import { Button } from '../../controls/button.tsx';
import { Icon } from '../../controls/icon.tsx';
import { Popover } from '../../controls/layers/popover.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { canCall } from '../../foundation/link/session.ts';
import { agentsListening, listeningLine } from '../labels/call-agents.ts';
import { CallAvatar } from '../sheet/call-avatar.tsx';
import { setAgentRole } from '../state/call-actions.ts';
import { shownWork } from './shown-work.ts';

export function ListeningList({ state }: { state: LiveCallState }) {
  const { button, popover } = usePopover('dialog');
  const line = listeningLine(state);
  if (!line) return null;
  return (
    <>
      <button type="button" class="touch-target" {...button}>
        <Icon name="users-three" size={16} />
        <span class="ellipsis">{line}</span>
        <Icon name="caret-right" size={10} />
      </button>
      <Popover {...popover} label="Listening in the background" width={300}>
        <div class="call-listening">
          <small>In the background – they hear the call at their next turn and cost nothing now.</small>
          <ul>
            {agentsListening(state).map((agent) => (
              <li key={agent.agentId} class="line">
                <CallAvatar id={agent.agentId} name={agent.name} size={28} />
                <span class="grow ellipsis">
                  {agent.name}
                  <span class="muted"> · {shownWork(agent)}</span>
                </span>
                {canCall('calls.role') && (
                  <Button onClick={() => setAgentRole(state.callId, agent.agentId, 'in')}>Bring in</Button>
                )}
              </li>
            ))}
          </ul>
        </div>
      </Popover>
    </>
  );
}
