import type { Agent } from '../../common/records/agent.ts';
import type { Services } from '../services.ts';

/** Why a new or changed agent cannot be placed as it is. Only the devices that are new to it are looked at. */
export function commOnlyRefusal(
  { pcs }: Pick<Services, 'pcs'>,
  before: Agent | undefined,
  after: Agent,
): string | undefined {
  const here = pcs.self()?.id;
  if (!here) return undefined;

  const runsOn = after.deviceId ?? here;
  const moves = !before || (before.deviceId ?? here) !== runsOn;
  const newHomes = (after.homes ?? []).filter((home) => !before?.homes?.includes(home));
  const device = (moves ? [runsOn, ...newHomes] : newHomes).map((id) => pcs.store.get(id)).find((it) => it?.commOnly);
  if (!device) return undefined;

  const verb = moves && device.id === runsOn ? 'run' : 'be at home';
  return `${pcs.nameOf(device.id)} is communication only: no agent runs there, so ${after.name} cannot ${verb} there – another device from devices.list can.`;
}
