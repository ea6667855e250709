import type { PointerPoint } from '../../common/records/pointer.ts';

/** Where people and agents point on what they share. */
export interface Pointers {
  /** Takes a point, with the time now unless it has its own. */
  point(point: Omit<PointerPoint, 'at'> & { at?: number }): void;
  on(surface: string): PointerPoint[];
  /** For an agent: what the others do there; empty when nobody does. */
  line(surface: string, actorId: string): string;
}
