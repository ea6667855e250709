// Who is in a call: people by their names, and one person's devices by theirs.
import type { CallMember, ListedCall } from '../../../../common/records/call.ts';
import { listText } from '../../../../common/text/present-texts.ts';

type Members = readonly CallMember[] | undefined;

function peopleIn(members: Members = []): string[] {
  return [...new Set(members.flatMap(({ kind, name }) => (kind === 'person' ? name : [])))];
}

export function hasSeveralPeople(members: Members): boolean {
  return peopleIn(members).length > 1;
}

/** "Call with Dana"; of the person's own, "Call on Laptop". */
export function callElsewhere({ others, members, device }: Pick<ListedCall, 'others' | 'members' | 'device'>): string {
  if (others || hasSeveralPeople(members)) return `Call with ${listText(peopleIn(members)) || 'someone'}`;
  return `Call on ${device ?? 'another device'}`;
}

/** "Ava, Dana (Laptop)", "Dana, Ben" */
export function membersLine(members: Members = []): string {
  const hasDevices = !hasSeveralPeople(members);
  const names = members.map(({ name, device }) => (hasDevices && device ? `${name} (${device})` : name));
  return [...new Set(names)].join(', ');
}
