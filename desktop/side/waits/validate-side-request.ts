import type { SideRequest } from '../../../common/browser/side-request.ts';

/** The request with nothing in it but what it may hold, or what is wrong with it, in words for the agent. */
export function validateSideRequest(_given: unknown): { request: SideRequest } | { error: string } {
  throw new Error('Requests are not checked yet.');
}
