import type { RequestPlace } from './security-request.ts';

/**
 * What the person's answers open beside the settings: a login on another site, a connected app, a tool of one that costs
 * nothing, steps for some people, replies to one address in the matter of a mailbox, or words to somebody in others' matters.
 */
export type GrantKind = 'login' | 'app' | 'tool' | 'people' | 'reply' | 'hearer';

/** Where an "Always" for a place is kept. Nothing for a place that is only opened for once. */
export const keptIn = {
  folder: 'settings',
  site: 'settings',
  app: 'settings',
  login: 'login',
  connector: 'app',
  reply: 'reply',
  person: 'hearer',
  elsewhere: undefined,
} as const satisfies Record<RequestPlace['kind'], GrantKind | 'settings' | undefined>;

/** One of them, as the person reads it before they take it back. */
export interface LastingGrant {
  id: string;
  /** For whom or for what it was given. */
  title: string;
  /** What it opens. */
  detail: string;
  at: number;
}
