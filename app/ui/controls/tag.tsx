import './tag.css';
import type { ComponentChildren } from 'preact';
import type { Tone } from './tone.ts';

/** Names a state. */
export function Tag({
  tone = 'default',
  title,
  children,
}: {
  tone?: Tone;
  title?: string;
  children: ComponentChildren;
}) {
  return (
    <span class={`tag tone-${tone}`} title={title}>
      {children}
    </span>
  );
}
