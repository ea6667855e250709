import { type CallAttendance, hearsCall, type LiveCallAgent } from '../../../common/records/call.ts';

/** Before a version that wrote it down, everybody in the call counted as there. */
export function wasThere(attendance: readonly CallAttendance[] | undefined, agentId: string, at: number): boolean {
  const { times = [] } = attendance?.find(({ id }) => id === agentId) ?? {};
  return attendance === undefined || isOdd(times.filter((time) => time <= at).length);
}

export function isThereNow({ times }: CallAttendance): boolean {
  return isOdd(times.length);
}

/** With the roles that the agents have from now on. */
export function attendanceAt(
  before: readonly CallAttendance[] = [],
  agents: readonly Pick<LiveCallAgent, 'agentId' | 'role'>[],
  now: number,
): CallAttendance[] {
  const known = new Map(before.map((one) => [one.id, one]));
  for (const { agentId: id, role } of agents) {
    const isThere = hearsCall(role);
    const one = known.get(id) ?? { id, times: [] };
    const times = isOdd(one.times.length) === isThere ? one.times : [...one.times, now];
    if (times.length > 0) known.set(id, { ...one, times, ...(role === 'in' && { spoke: true }) });
  }
  return [...known.values()];
}

function isOdd(count: number): boolean {
  return count % 2 === 1;
}
