import type { Services } from '../../services.ts';

/** Somebody whose only device turned out to be another person's was entered by mistake. */
export function endWithoutDevice({ numbers, people }: Pick<Services, 'numbers' | 'people'>, personId: string): void {
  const person = people.get(personId);
  const user = numbers.userOf(personId)?.n;
  const isLeft = numbers.devices().some((device) => device.user === user);
  if (person && !person.owner && person.status !== 'revoked' && !isLeft) people.revoke(personId);
}
