/**
 * What the person's answers open beside the settings: a login on another site, a connected app, a tool of one that costs
 * nothing, steps for some people, replies to one address in the matter of a mailbox, or words to somebody in others' matters.
 */
export type GrantKind = 'login' | 'app' | 'tool' | 'people' | 'reply' | 'hearer';

/** One of them, as the person reads it before they take it back. */
export interface LastingGrant {
  id: string;
  /** For whom or for what it was given. */
  title: string;
  /** What it opens. */
  detail: string;
  at: number;
}
