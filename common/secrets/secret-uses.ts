/**
 * What may work with a stored secret, as people read it. What is Tamsel's `own` serves nothing outside it, so "all" leaves it out
 * of an export, too.
 */
export const secretUses = {
  account: { by: 'a model account', own: true },
  bridge: { by: 'a chat bridge', own: true },
  calendar: { by: 'a calendar', own: true },
  appSignIn: { by: 'the sign-in of a connected app', own: true },
  feedback: { by: 'the feedback receiver', own: true },
  app: { by: 'a connected app', own: false },
  mailbox: { by: 'a mailbox', own: false },
  github: { by: 'the GitHub sign-in', own: false },
  audioPort: { by: 'the Audio Port', own: false },
  search: { by: 'the web search', own: false },
  restart: { by: 'the sign-in after a restart', own: false },
} as const;

export type SecretUse = keyof typeof secretUses;

export function isTamselsOwn(uses: Iterable<SecretUse> = []): boolean {
  return [...uses].some((use) => secretUses[use].own);
}
