import type { LiveCallState } from '../../../../common/records/call.ts';
import { Button } from '../../controls/button.tsx';
import { canCall } from '../../foundation/link/session.ts';
import { tapFloor } from '../state/call-actions.ts';

export function FloorPanel({ state }: { state: LiveCallState }) {
  const { next, wanting } = floorRows(state);
  if (!next && wanting.length === 0) return null;
  const notNow = (agentId: string) => (
    <Button variant="ghost" onClick={() => tapFloor(state.callId, 'dismiss', agentId)}>
      Not now
    </Button>
  );
  const canTap = canCall('calls.floorTap');
  return (
    <section class="call-floor" aria-label="Who speaks next" data-answers>
      {next && (
        <div>
          <p>
            <b>{next.name} is next</b>
            {next.about && ` – “${next.about}”`}
          </p>
          {canTap && notNow(next.agentId)}
        </div>
      )}
      {wanting.map(({ agentId, name, about }) => (
        <div key={agentId}>
          <p>
            <b>{name}</b> wants to speak{about && ` – “${about}”`}
          </p>
          {canTap && (
            <span class="line">
              <Button onClick={() => tapFloor(state.callId, 'grant', agentId)}>Let speak</Button>
              {notNow(agentId)}
            </span>
          )}
        </div>
      ))}
    </section>
  );
}

interface FloorRow {
  agentId: string;
  name: string;
  about: string;
}

/** Who speaks next, and who would like to. Whoever speaks already is neither. */
export function floorRows({ agents, floor }: Pick<LiveCallState, 'agents' | 'floor'>) {
  const speaker = agents.find(({ speaking }) => speaking)?.agentId;
  const row = ({ agentId, about }: { agentId: string; about: string }): FloorRow => ({
    agentId,
    about,
    name: agents.find((agent) => agent.agentId === agentId)?.name ?? agentId,
  });
  const waits = ({ agentId }: { agentId: string }) => agentId !== speaker;
  return {
    next: floor?.next && waits(floor.next) ? row(floor.next) : undefined,
    wanting: (floor?.queue ?? []).filter(waits).map(row),
  };
}
