import './card.css';
import type { ComponentChildren } from 'preact';
import { classes } from '../classes.ts';

/** For what waits for an answer or runs now. No card in a card. */
export function Card({ class: extra, children }: { class?: string; children: ComponentChildren }) {
  return (
    <div class={classes('card stack', extra)} data-answers>
      {children}
    </div>
  );
}
