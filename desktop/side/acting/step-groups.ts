import type { SideTab } from '../session/side-tab.ts';

let last = 0;

/** A name for what one call holds of a page. */
export function newStepGroup(): string {
  return `ot-side-step-${++last}`;
}

export async function releaseGroup({ cdp }: SideTab, objectGroup: string): Promise<void> {
  const sessions = cdp.all();
  await Promise.allSettled(sessions.map((session) => session.raw('Runtime.releaseObjectGroup', { objectGroup })));
}
