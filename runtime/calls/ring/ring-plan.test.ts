import { expect, test } from 'vitest';
import type { Settings } from '../../../common/settings/settings.ts';
import { ringPlan } from './ring-plan.ts';
import type { RingTarget } from './ring-targets.ts';

const pc: RingTarget = { device: 'dev_pc', name: 'Desk', n: 1, kind: 'pc', self: true, inUse: true };
const laptop: RingTarget = { device: 'dev_laptop', name: 'Laptop', n: 2, kind: 'pc', inUse: false };
const phone: RingTarget = { device: 'dev_phone', name: "Dana's phone", n: 3, kind: 'phone', inUse: false };

interface Case {
  devices?: string[];
  alert?: 'sound' | 'display';
  urgent?: boolean;
  night?: boolean;
  calls?: Settings['calls'];
  targets?: RingTarget[];
}

test.each<[string, Case, string]>([
  ['by day, those at hand', {}, "Desk sound, Dana's phone sound; Laptop: rings only if they use it now"],
  ['nobody at hand: every PC', { targets: [{ ...pc, inUse: false }, laptop] }, 'Desk sound, Laptop sound; '],
  [
    'nobody at hand but a phone that may not hear it: every PC, too',
    {
      targets: [
        { ...pc, inUse: false },
        { ...phone, mayMiss: true },
      ],
    },
    "Desk sound, Dana's phone sound; Dana's phone: rings only if Tamsel is open there",
  ],
  [
    'by night, in silence',
    { night: true, urgent: true },
    "Desk display, Dana's phone display; Laptop: rings only if they use it now, Desk: night: display only, Dana's phone: night: display only",
  ],
  [
    'an urgent ring by night, where phones may sound',
    { night: true, urgent: true, calls: { ringNight: 'phone-sound' }, targets: [pc, phone] },
    "Desk display, Dana's phone sound; Desk: night: display only",
  ],
  [
    'by number, id and a part of the name',
    { devices: ['device 2', 'dev_pc', 'phone', '#3', 'Tablet'], calls: { devices: { dev_pc: 'display' } } },
    "Laptop sound, Desk display, Dana's phone sound; Tablet: no device of theirs by this id, name or number (devices.list), Desk: its setting: display only",
  ],
  [
    'not one of two that are called so',
    { devices: ['Laptop', '4'], targets: [laptop, { ...laptop, device: 'dev_old', n: 4 }] },
    'Laptop sound; Laptop: several devices of theirs fit: I name one by its number (devices.list)',
  ],
  ['none may ring', { devices: ['Desk'], calls: { devices: { dev_pc: 'never' } } }, 'refused; Desk: set to never ring'],
])('%s', (_, { devices, alert = 'sound', urgent, night = false, calls, targets }, expected) => {
  const situation = { night, settings: { calls }, targets: targets ?? [pc, laptop, phone] };
  const plan = ringPlan({ agentId: 'ida', alert, devices: devices ?? 'auto', ...(urgent && { urgent }) }, situation);
  const rung = plan.devices.map((device) => `${device.name} ${device.alert}`).join(', ');
  const skipped = plan.skipped.map(({ name, why }) => `${name}: ${why}`).join(', ');
  expect(`${plan.outcome === 'ring' ? rung : plan.outcome}; ${skipped}`).toBe(expected);
});

test('while others ring or speak with the person, a ring joins, waits or knocks', () => {
  const outcome = (agents?: string[], busyIn?: string) => {
    const situation = { night: false, settings: {}, targets: [pc], busyIn };
    const ringing = agents && { callId: 'call_1', agents };
    return ringPlan({ agentId: 'ida', alert: 'sound', devices: 'auto' }, { ...situation, ringing }).outcome;
  };
  expect([outcome(['ida', 'ben']), outcome(['ben']), outcome(['ben', 'theo']), outcome(['ben'], 'call_2')]).toEqual([
    'refused',
    'join-ring',
    'queued',
    'knock',
  ]);
});
