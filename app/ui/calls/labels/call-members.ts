// Who is in a call: people by their names, and one person's devices by theirs.
import type { CallMember } from '../../../../common/records/call.ts';

type Members = readonly CallMember[] | undefined;

export function hasSeveralPeople(members: Members = []): boolean {
  return new Set(members.flatMap(({ kind, name }) => (kind === 'person' ? name : []))).size > 1;
}

/** "Ava, Dana (Laptop)", "Dana, Ben" */
export function membersLine(members: Members = []): string {
  const hasDevices = !hasSeveralPeople(members);
  const names = members.map(({ name, device }) => (hasDevices && device ? `${name} (${device})` : name));
  return [...new Set(names)].join(', ');
}
