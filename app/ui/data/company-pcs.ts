import { computed } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import { isPaired } from '../../../common/devices/device-status.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { DeviceView, PcView } from '../../../common/records/device.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { pcText } from '../foundation/pc-text.ts';
import { deviceList } from './devices.ts';
import { systemInfo } from './load/store-state.ts';
import { activeAgentList, agentList } from './organisation.ts';
import type { Owned } from './owned.ts';

type Pc = Pick<PcView, 'id' | 'name' | 'self' | 'status' | 'ofFirm'>;

export interface AgentPlace {
  /** Absent for this PC. */
  id?: string;
  name: string;
  here: boolean;
  /** It is the company's, and this PC a member's. */
  company: boolean;
  online: boolean;
}

export function companyPcs(devices: readonly DeviceView[]): PcView[] {
  const pcs = devices.filter((device) => device.kind === 'pc');
  return pcs.filter(isPaired);
}

/** On a member's PC: none of the company's can be reached, so what is said or asked there waits. */
export const companyIsAway = computed(() => {
  const firms = deviceList.items.value.filter((device) => device.kind === 'pc' && device.ofFirm);
  return firms.length > 0 && !firms.some(({ status }) => status === 'online');
});

/** The PC that an agent runs on; nothing while there is only one. */
export function agentPlace({ deviceId }: Pick<Agent, 'deviceId'>, pcs: readonly Pc[]): AgentPlace | undefined {
  const others = pcs.filter(({ self }) => !self);
  const thisPc = pcs.find(({ self }) => self);
  if (others.length === 0) return undefined;
  if (!deviceId || deviceId === thisPc?.id)
    return { name: thisPc?.name || pcText('This PC'), here: true, company: false, online: true };
  const pc = others.find(({ id }) => id === deviceId);
  const company = (pc ? [pc] : others).some(({ ofFirm }) => ofFirm);
  const name = pc?.name || (company ? 'a company PC' : 'another PC');
  return { id: deviceId, name, here: false, company, online: pc?.status === 'online' };
}

/** While there are such agents, `wireLiveStore` holds the list of devices. */
export const hasAgentsElsewhere = computed(() =>
  agentList.value.some((agent) => agent.ofCompany || isElsewhere(agent)),
);

function isElsewhere({ deviceId }: Pick<Agent, 'deviceId'>): boolean {
  return deviceId !== undefined && deviceId !== systemInfo.value?.deviceId;
}

/** For what only the PC has on which an agent works. On a member's PC, that may be theirs for an agent of the company too. */
export function workplaceOf(agent: Pick<Agent, 'deviceId'>): Owned {
  return { ofCompany: agentPlace(agent, companyPcs(deviceList.items.value))?.company || undefined };
}

/** Those of this page's person. On a member's PC the company's hear nothing that is the member's alone. */
export const ownAgentList = computed(() => activeAgentList.value.filter(({ ofCompany }) => !ofCompany));

/** The company and its members each have a Manager, and what is said to the company's is no secret from its owner. */
export function agentLine({ role, ofCompany }: Pick<Agent, 'role' | 'ofCompany'>): string {
  return presentTexts([ofCompany && 'Company', role]).join(' · ');
}

/** For a text about what the PC of this page alone knows, as the table `told` in `shared-tables.test.ts` has it. */
export function useOnThisPc(): string {
  return companyPcs(deviceList.use()).length > 1 ? pcText(' on this PC') : '';
}

/** For an agent or a turn on another PC; nothing for the others, which then follow no device. */
export function useOtherPlace({ deviceId }: Pick<Agent, 'deviceId'>): AgentPlace | undefined {
  const isThere = isElsewhere({ deviceId });
  useEffect(() => (isThere ? deviceList.hold() : undefined), [isThere]);
  return isThere ? agentPlace({ deviceId }, companyPcs(deviceList.items.value)) : undefined;
}
