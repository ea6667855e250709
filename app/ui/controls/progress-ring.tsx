import './progress-ring.css';
import type { ComponentChildren } from 'preact';
import { clamp } from '../../../common/clamp.ts';
import { classes } from './classes.ts';

interface ProgressRingProps {
  /** 0 to 100 */
  value: number;
  size?: number;
  stroke?: number;
  class?: string;
  children?: ComponentChildren;
}

export function ProgressRing({ value, size = 36, stroke = 3, class: extra, children }: ProgressRingProps) {
  const circle = { cx: size / 2, cy: size / 2, r: (size - stroke) / 2, 'stroke-width': stroke };
  const length = 2 * Math.PI * circle.r;
  return (
    <span class={classes('progress-ring', extra)} style={{ width: `${size}px`, height: `${size}px` }}>
      <svg width={size} height={size} aria-hidden="true">
        <circle {...circle} />
        <circle {...circle} stroke-dasharray={length} stroke-dashoffset={length * (1 - clamp(value, 0, 100) / 100)} />
      </svg>
      {children}
    </span>
  );
}
