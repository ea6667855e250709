import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { linkRole } from '../../../common/devices/link-role.ts';
import type { Device, PcView } from '../../../common/records/device.ts';
import type { Services } from '../../services.ts';
import type { ToolDefinition } from '../../tools/tool-definition.ts';
import { phonesForAgents } from './phone-scope.ts';

export interface ReachablePhone {
  /** A device id, or the serial of a phone on a cable. */
  id: string;
  name: string;
  via: 'app' | 'adb';
  /** Of an app phone linked to this PC. */
  use?: 'on' | 'off' | 'away';
  /** The name of the other PC it hangs on. */
  pc?: string;
}

type Needs = Pick<Services, 'db' | 'pcs' | 'numbers' | 'people' | 'devices' | 'phoneUse'>;

/** The phones that agents can reach: those with the app first. */
export function listPhones(services: Needs): ReachablePhone[] {
  const here = attempt(() => services.phoneUse.here().adb) ?? [];
  const elsewhere = pcsWithPhones(services)
    .filter(runsToolsForUs)
    .flatMap((pc) => (pc.caps.adbPhones ?? []).map((id) => ({ id, pc: pc.name })));
  const cabled = [...here.map((id) => ({ id, pc: undefined })), ...elsewhere.filter(({ id }) => !here.includes(id))];
  return [
    ...withTheirPcs(services, attempt(() => phonesForAgents(services)) ?? []).map((phone) => ({
      ...phone,
      name: services.pcs.nameOf(phone.id) ?? phone.name,
    })),
    ...cabled.map(({ id, pc }) => dropUndefined<ReachablePhone>({ id, name: id, via: 'adb', pc })),
  ];
}

/** Through which PC phones with the app are linked, whoever's they are. */
export function withTheirPcs(
  services: Pick<Services, 'devices' | 'phoneUse' | 'pcs'>,
  phones: readonly Device[],
): ReachablePhone[] {
  const { phoneUse } = services;
  const here = attempt(() => phoneUse.here().app) ?? [];
  const pcs = pcsWithPhones(services);
  return phones.map(({ id, name }) => {
    const pc = here.includes(id) ? undefined : pcs.find((other) => other.caps.appPhones?.includes(id));
    if (pc) return { id, name, via: 'app', pc: pc.name };
    return { id, name, via: 'app', use: attempt(() => phoneUse.useOf(id)) ?? 'away' };
  });
}

/** The other PCs that can be reached, called as they are told apart. */
function pcsWithPhones({ devices, pcs }: Pick<Services, 'devices' | 'pcs'>): PcView[] {
  return (attempt(() => devices.list()) ?? [])
    .filter((view) => view.kind === 'pc')
    .filter(({ self, status }) => !self && !['revoked', 'offline'].includes(status))
    .filter(({ caps }) => caps.appPhones?.length || caps.adbPhones?.length)
    .map((pc) => ({ ...pc, name: pcs.nameOf(pc.id) ?? pc.name }));
}

/** The PCs of a member's firm, and of other members, run none for them. */
function runsToolsForUs(pc: PcView): boolean {
  return linkRole(pc) === 'ceo' || pc.personId !== undefined;
}

/** When the phone tools are offered. Each of them asks for it in every turn. */
export const phoneReachRule: NonNullable<ToolDefinition['worksWhen']> = {
  here: (services) => services.phoneUse.adbInstalled() || phonesForAgents(services).length > 0,
  elsewhere: () => true,
  why: (tool) =>
    `${tool} needs a linked phone or adb on this PC, and neither is here: the person links theirs with the Tamsel app (skill phone-access); adb is set up by an agent in computer mode (skill phone-adb).`,
  named: true,
};
