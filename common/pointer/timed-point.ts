export interface Point {
  x: number;
  y: number;
}

/** `t` is whole milliseconds from the start of the motion, and rises along a path. */
export interface TimedPoint extends Point {
  t: number;
}

/** In the order in which agents read them. */
export const motionStyles = ['instant', 'glide', 'human'] as const;
export type MotionStyle = (typeof motionStyles)[number];
