import type { TimedPoint } from '../pointer/timed-point.ts';

/** The element under a pointer. */
export interface PointerTarget {
  role?: string;
  name?: string;
  ref?: string;
}

export interface PointerActor {
  kind: 'person' | 'agent';
  id: string;
  name: string;
}

/** Where somebody points on a surface that others see too: "side:<tab>", "agent:<id>/<tab>", "chat:<id>/<tab>", "screen:local". */
export interface PointerPoint {
  surface: string;
  actor: PointerActor;
  /** CSS pixels of the tab's viewport; on a screen, its own pixels. */
  x: number;
  y: number;
  target?: PointerTarget;
  action?: string;
  /** How an agent's pointer came here. */
  path?: TimedPoint[];
  at: number;
}
