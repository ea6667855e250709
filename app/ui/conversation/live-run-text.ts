import type { LiveActivity } from '../../../common/records/activity.ts';

/** What a running turn does right now, in a few words. */
export function liveRunText({ note }: LiveActivity): string {
  return note || 'Working…';
}
