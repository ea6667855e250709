import type { RingAlert } from '../../../common/records/call.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { type RingWish, ringAlert } from './ring-alert.ts';
import { matchDevices, type RingTarget } from './ring-targets.ts';

export interface RungDevice {
  device: string;
  name: string;
  alert: RingAlert;
}

export interface RingPlan {
  outcome: 'knock' | 'refused' | 'join-ring' | 'queued' | 'ring';
  devices: RungDevice[];
  /** Devices that do not ring, or not as asked. */
  skipped: { device: string; name: string; why: string }[];
  callId?: string;
  /** For the agent, in its own first person. */
  why?: string;
}

interface Asked {
  agentId: string;
  alert: RingAlert;
  urgent?: boolean;
  /** "auto" picks those at hand. */
  devices: 'auto' | readonly string[];
}

interface Situation {
  night: boolean;
  settings: Pick<Settings, 'calls'>;
  targets: readonly RingTarget[];
  /** The call that a person is in now. */
  busyIn?: string;
  ringing?: { callId: string; agents: readonly string[] };
  /** They did not want, or hear, this agent's last rings. */
  inVain?: boolean;
}

const maxRinging = 2;

/** What becomes of an agent's wish to ring the person. */
export function ringPlan(asked: Asked, { night, settings, targets, busyIn, ringing, inVain }: Situation): RingPlan {
  const without = (outcome: RingPlan['outcome'], why: string, callId?: string): RingPlan => ({
    outcome,
    devices: [],
    skipped: [],
    why,
    ...(callId !== undefined && { callId }),
  });
  if (busyIn !== undefined)
    return without('knock', 'They are in a call right now; I knock there and they let me in or not.', busyIn);
  if (ringing?.agents.includes(asked.agentId)) {
    const why =
      'My ring for them is still running; its answer (picked up, declined or not answered) comes as my result.';
    return without('refused', why, ringing.callId);
  }
  if (inVain) {
    const why =
      'They declined my last ring, or did not pick up twice. I write in the chat instead, and ring again in an hour or once they have written.';
    return without('refused', why);
  }
  if (ringing) {
    return ringing.agents.length < maxRinging
      ? without(
          'join-ring',
          'Another agent is ringing them now; I ring with it, and when they pick up we are both in.',
          ringing.callId,
        )
      : without('queued', 'Two agents are ringing them now; my ring starts when that ring ends.', ringing.callId);
  }

  const { chosen, skipped } = choose(asked.devices, targets);
  const wish: RingWish = { alert: asked.alert, urgent: asked.urgent === true, night };
  const devices = chosen.flatMap(({ device, name, kind, mayMiss }) => {
    const alert = ringAlert(wish, { kind, id: device }, settings);
    if (!alert) skipped.push({ device, name, why: 'set to never ring' });
    else if (alert !== asked.alert) {
      skipped.push({ device, name, why: night ? 'night: display only' : 'its setting: display only' });
    }
    if (alert && mayMiss) skipped.push({ device, name, why: 'rings only if Tamsel is open there' });
    return alert ? [{ device, name, alert }] : [];
  });
  if (devices.length > 0) return { outcome: 'ring', devices, skipped };
  const why = 'No device of theirs may ring for this call (see skipped). I write in the chat instead.';
  return { outcome: 'refused', devices, skipped, why };
}

function whyUnused({ device, name, self }: RingTarget): RingPlan['skipped'][number] {
  return { device, name, why: self ? 'not in use now' : 'rings only if they use it now' };
}

function choose(
  devices: Asked['devices'],
  targets: readonly RingTarget[],
): { chosen: readonly RingTarget[]; skipped: RingPlan['skipped'] } {
  if (devices !== 'auto') {
    const { found, skipped } = matchDevices(devices, targets);
    return { chosen: found, skipped: skipped.map(({ name, why }) => ({ device: name, name, why })) };
  }
  const isHeard = targets.some(({ kind, inUse, mayMiss }) => inUse || (kind === 'phone' && !mayMiss));
  if (!isHeard) return { chosen: targets, skipped: [] };
  const isUnused = ({ kind, inUse }: RingTarget) => kind === 'pc' && !inUse;
  return {
    chosen: targets.filter((target) => !isUnused(target)),
    skipped: targets.filter(isUnused).map(whyUnused),
  };
}
