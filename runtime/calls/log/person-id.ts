import type { Services } from '../../services.ts';

/** Whose devices those of this PC are, as calls tell people apart. */
export function callPersonId({ pcs }: Pick<Services, 'pcs'>): string {
  const { id = 'here', user } = pcs.self() ?? {};
  return user === undefined ? `pc:${id}` : `user:${user}`;
}
