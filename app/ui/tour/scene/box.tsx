import type { ComponentChildren, CSSProperties } from 'preact';
import { classes } from '../../controls/classes.ts';
import { Icon } from '../../controls/icon.tsx';
import type { IconName } from '../../controls/icon-names.ts';
import type { Point, Rect } from '../film/tour-layout.ts';

interface BoxProps {
  at: Point & Partial<Rect>;
  class?: string;
  style?: CSSProperties;
  children?: ComponentChildren;
}

/** A piece of the scene, at its place in scene pixels. */
export function Box({ at: { x, y, w, h }, class: extra, style, children }: BoxProps) {
  const px = (value?: number) => (value === undefined ? undefined : `${value}px`);
  return (
    <div class={classes('box', extra)} style={{ left: px(x), top: px(y), width: px(w), height: px(h), ...style }}>
      {children}
    </div>
  );
}

export function Cell({ at, icon, look }: { at: Point & Partial<Rect>; icon: IconName; look?: string }) {
  return (
    <Box at={{ w: 32, h: 32, ...at }} class={classes('cell', look)}>
      <Icon name={icon} />
    </Box>
  );
}

export function fadeIn(age: number, ms: number): number {
  return Math.min(1, age / ms);
}
