import type { GraphTime } from './graph-event.ts';

/** Without a zone it is UTC, as every request asks. Nothing for what is no time. */
export function graphTime(time: GraphTime | undefined): number | undefined {
  const text = (time?.dateTime ?? '').replace(/(\.\d{3})\d+/, '$1');
  const at = Date.parse(/(z|[+-]\d\d:?\d\d)$/i.test(text) ? text : `${text}Z`);
  return Number.isNaN(at) ? undefined : at;
}

export function graphDate(time: GraphTime | undefined): string | undefined {
  return /^\d{4}-\d\d-\d\d/.exec(time?.dateTime ?? '')?.[0];
}

/** "2025-03-14T08:30:00", in UTC. */
export function graphDateTime(at: number): string {
  return new Date(at).toISOString().slice(0, 19);
}
