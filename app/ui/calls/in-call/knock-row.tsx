import type { LiveCallAgent } from '../../../../common/records/call.ts';
import { Button } from '../../controls/button.tsx';
import { canCall } from '../../foundation/link/session.ts';
import { CallAvatar } from '../sheet/call-avatar.tsx';
import { setAgentRole } from '../state/call-actions.ts';

/** An agent that asks to be let in. */
export function KnockRow({ callId, agent: { agentId, name, why } }: { callId: string; agent: LiveCallAgent }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for fields.
    <div class="call-knock" role="group" aria-label={`${name} wants to join`} data-answers>
      <CallAvatar id={agentId} name={name} size={28} />
      <p>
        <b>{name}</b> wants to join{why && ` – “${why}”`}
      </p>
      {canCall('calls.role') && (
        <span class="line">
          <Button onClick={() => setAgentRole(callId, agentId, 'in')}>Let in</Button>
          <Button variant="ghost" onClick={() => setAgentRole(callId, agentId, 'out')}>
            Not now
          </Button>
        </span>
      )}
    </div>
  );
}
