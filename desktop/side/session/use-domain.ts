import type { DevtoolsSession } from './devtools-session.ts';

const users = new WeakMap<DevtoolsSession, Map<string, number>>();

/** Has the page tell of its elements, which slows it, until the last user gives the domain back. */
export async function useDomain(session: DevtoolsSession, domain: 'Accessibility' | 'DOM'): Promise<() => void> {
  const counts = users.get(session) ?? new Map<string, number>();
  users.set(session, counts);
  const add = (more: number) => counts.set(domain, (counts.get(domain) ?? 0) + more);
  const release = () => {
    add(-1);
    if (counts.get(domain) === 0) void session.raw(`${domain}.disable`).catch(() => {});
  };
  add(1);
  await session.send(`${domain}.enable`).catch((error: unknown) => {
    release();
    throw error;
  });
  return release;
}
