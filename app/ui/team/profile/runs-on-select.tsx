import type { Agent } from '../../../../common/records/agent.ts';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { Select } from '../../controls/select/select.tsx';
import { type AgentPlace, companyPcs, movablePcs, placeLabel } from '../../data/company-pcs.ts';
import { deviceList } from '../../data/devices.ts';
import { mayCall } from '../../data/may-change.ts';
import { agentList } from '../../data/organisation.ts';
import { upsertInList } from '../../data/record-lists.ts';
import { rpc } from '../../foundation/link/rpc.ts';

interface RunsOnSelectProps {
  agent: Agent;
  place: AgentPlace;
  readOnly?: boolean;
}

/** The PC that the agent runs on. The person moves it to another of theirs, as long as that can be reached. */
export function RunsOnSelect({ agent, place, readOnly }: RunsOnSelectProps) {
  const { id, name } = agent;
  const [busy, run] = useBusyAction();
  const pcs = movablePcs(companyPcs(deviceList.items.value));
  if (readOnly || pcs.length < 2 || !mayCall(agent, 'agents.update')) return <>{placeLabel(place)}</>;
  const current = place.id ?? pcs.find(({ self }) => self)?.id ?? '';
  const options = pcs.map((pc) => ({ value: pc.id, label: pc.self ? `This PC (${pc.name})` : pc.name }));
  if (!pcs.some((pc) => pc.id === current)) options.unshift({ value: current, label: placeLabel(place) });

  async function move(deviceId: string): Promise<void> {
    if (deviceId === current) return;
    const moved = await run(() => rpc.call('agents.update', { id, patch: { deviceId } }), `${name} stays where it is`);
    if (moved) upsertInList(agentList, moved);
  }

  return <Select label={`PC ${name} runs on`} value={current} options={options} disabled={busy} onChange={move} />;
}
