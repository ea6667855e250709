import type { Agent } from '../../../../common/records/agent.ts';
import type { DeviceView } from '../../../../common/records/device.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { Select } from '../../controls/select/select.tsx';
import { type AgentPlace, companyPcs } from '../../data/company-pcs.ts';
import { deviceList } from '../../data/devices.ts';
import { mayCall } from '../../data/may-change.ts';
import { deviceNames } from '../../data/namesakes.ts';
import { agentList } from '../../data/organisation.ts';
import { upsertInList } from '../../data/record-lists.ts';
import { isOwnPc } from '../../data/whose-pcs.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isOnPc } from '../../foundation/platform.ts';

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
  const names = deviceNames(pcs);
  const options = pcs.map(({ id, name, self }) => ({
    value: id,
    label: self ? ownPcLabel(name) : (names.get(id) ?? name),
  }));
  if (!pcs.some((pc) => pc.id === current)) options.unshift({ value: current, label: placeLabel(place) });

  async function move(deviceId: string): Promise<void> {
    if (deviceId === current) return;
    const moved = await run(() => rpc.call('agents.update', { id, patch: { deviceId } }), `${name} stays where it is`);
    if (moved) upsertInList(agentList, moved);
  }

  return <Select label={`PC ${name} runs on`} value={current} options={options} disabled={busy} onChange={move} />;
}

/** Where the person can move an agent to now. */
function movablePcs(pcs: readonly DeviceView[]): DeviceView[] {
  return pcs.filter((pc) => isOwnPc(pc) && !pc.commOnly && (pc.self || pc.status === 'online'));
}

function placeLabel({ name, here, company, online }: AgentPlace): string {
  if (here) return ownPcLabel(name);
  return presentTexts([name, company && 'company PC', !online && 'offline']).join(' · ');
}

function ownPcLabel(name: string): string {
  return isOnPc ? `This PC (${name})` : name;
}
