import type { Services } from '../../services.ts';

export interface SessionBoundary {
  /** The next turn starts a new context. */
  at: boolean;
  why?: string;
  /** The catalog's id of the model that the context is on. */
  on?: string;
}

/** Nothing is kept between turns yet, so each starts a new context. */
export function sessionBoundary(_services: Services, _agentId: string, _thread: string): SessionBoundary {
  return { at: true };
}
