import { throwBadRequest } from '../../../../common/errors.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { Services } from '../../../services.ts';
import { DeviceStore } from '../../../storage/devices/device-store.ts';
import type { NumberedPc } from '../../../tools/remote/pc-by-number.ts';
import { pcByNumber } from '../../../tools/remote/pc-by-number.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';

// Which PC an agent works on, and on which it is at home.

export function requirePc(services: Services, number: number): NumberedPc {
  const pc = pcByNumber(services, number);
  return 'error' in pc ? throwBadRequest(pc.error) : pc;
}

export function pcLabel(services: Services, number: number): string {
  const pc = pcByNumber(services, number);
  return 'error' in pc ? `PC ${number}` : pc.name;
}

/** Without an id: this PC. */
export function agentPcName({ db }: Services, id: string | undefined): string {
  const devices = new DeviceStore(db);
  return (id ? devices.get(id) : devices.self())?.name ?? id ?? 'this PC';
}

/** The agent's new `deviceId`; null is this PC. */
export function readDevice(
  { services, agent: caller, split }: ToolContext,
  agent: Agent,
  number: number,
): string | null {
  if (split && agent.id === caller.id) {
    throwBadRequest(
      'I change my own PC from my main turn, not from a part of my work – this part goes on where it is.',
    );
  }
  const { id, name, self } = requirePc(services, number);
  if (self) return null;
  if (id !== agent.deviceId && isOwnPc(services, id) && !services.devices.isOnline(id)) {
    throwBadRequest(`${name} cannot be reached right now, so the record cannot go there – nothing changed.`);
  }
  return id;
}

/** The PC it works on is always among them; none means all of the person's own. */
export function readHomes(
  context: ToolContext,
  agent: Agent,
  numbers: number[],
  worksOn: string | undefined,
): string[] {
  const { services } = context;
  if (numbers.length === 0) return [];
  const here = new DeviceStore(services.db).self()?.id;
  const ids = new Set([worksOn ?? here ?? [], numbers.map((number) => requirePc(services, number).id)].flat());
  const foreign = [...ids].find((id) => id !== here && !isOwnPc(services, id));
  if (!foreign) return [...ids];
  const subject = agent.id === context.agent.id ? 'I am' : `${agent.name} is`;
  return throwBadRequest(
    `${subject} at home on the person's own PCs; ${agentPcName(services, foreign)} is not one of them.`,
  );
}

function isOwnPc({ devices }: Services, id: string): boolean {
  return devices.ownPcIds().includes(id);
}
