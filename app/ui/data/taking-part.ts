import type { Owned } from './owned.ts';
import { workState } from './work-state.ts';

/**
 * Whether the person still takes part in a chat, task or agent of this PC. Once the PC was removed from the company, or has
 * left it, what is the company's is there to read: it asks nothing of them, and nobody would get what they write there.
 */
export function takesPart({ ofCompany }: Owned): boolean {
  const state = workState.value;
  return !state?.removed && !(state?.left && ofCompany);
}
