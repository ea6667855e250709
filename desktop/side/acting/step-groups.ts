import type { SideTab } from '../session/side-tab.ts';

let last = 0;

/** A name for what one call holds of a page. */
export function newStepGroup(): string {
  return `ot-side-step-${++last}`;
}

export async function releaseGroup({ cdp, frames }: SideTab, objectGroup: string): Promise<void> {
  await Promise.allSettled(
    [cdp, ...frames.values()].map((session) => session.raw('Runtime.releaseObjectGroup', { objectGroup })),
  );
}
