import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { linkRole } from '../../../common/devices/link-role.ts';
import type { PcView } from '../../../common/records/device.ts';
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
  const { phoneUse } = services;
  const here = attempt(() => phoneUse.here()) ?? { app: [], adb: [] };
  const views = attempt(() => services.devices.list()) ?? [];
  const pcs = views.filter((view) => view.kind === 'pc').filter(runsToolsForUs);
  const apps = (attempt(() => phonesForAgents(services)) ?? []).map(({ id, name }): ReachablePhone => {
    const pc = here.app.includes(id) ? undefined : pcs.find((other) => listedIn(other, 'appPhones').includes(id));
    if (pc) return { id, name, via: 'app', pc: pc.name };
    return { id, name, via: 'app', use: attempt(() => phoneUse.useOf(id)) ?? 'away' };
  });
  const elsewhere = pcs.flatMap((pc) => listedIn(pc, 'adbPhones').map((id) => ({ id, pc: pc.name })));
  const cabled = [
    ...here.adb.map((id) => ({ id, pc: undefined })),
    ...elsewhere.filter(({ id }) => !here.adb.includes(id)),
  ];
  return [...apps, ...cabled.map(({ id, pc }) => dropUndefined<ReachablePhone>({ id, name: id, via: 'adb', pc }))];
}

/** The PCs of a member's firm, and of other members, run none for them. */
function runsToolsForUs(pc: PcView): boolean {
  const isCallable = linkRole(pc) === 'ceo' || pc.personId !== undefined;
  return !pc.self && isCallable && !['revoked', 'offline'].includes(pc.status);
}

/** When the phone tools are offered. Each of them asks for it in every turn. */
export const phoneReachRule: NonNullable<ToolDefinition['worksWhen']> = {
  here: (services) => services.phoneUse.adbInstalled() || phonesForAgents(services).length > 0,
  elsewhere: () => true,
  why: (tool) =>
    `${tool} needs a linked phone or adb on this PC, and neither is here: the person links theirs with the Tamsel app (skill phone-access); adb is set up by an agent in computer mode (skill phone-adb).`,
  named: true,
};

/** Another PC says what hangs on it. */
function listedIn({ caps }: PcView, name: 'appPhones' | 'adbPhones'): string[] {
  const listed = caps[name];
  return Array.isArray(listed) ? listed.filter((id) => typeof id === 'string') : [];
}
