import { session } from '../foundation/link/session.ts';

/** Of a chat, task, agent or device: on a member's PC it is the company's, and a view there. */
export interface Owned {
  ofCompany?: true;
}

/** Whether the person sees it as a colleague: on a device of the company, or on their own PC, where it is a view. */
export function seesAsColleague({ ofCompany }: Owned): boolean {
  return ofCompany === true || session.value?.kind === 'person';
}

/** A colleague may have been barred from it. */
export function givesToAgents(): boolean {
  return session.value?.person?.scopes.assignAgents !== false;
}
