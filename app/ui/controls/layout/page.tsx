import './page.css';
import type { ComponentChildren } from 'preact';
import { classes } from '../classes.ts';

/** The scrolling body of a pane: one centred column of groups. */
export function Page({
  narrow,
  class: extra,
  children,
}: {
  narrow?: boolean;
  class?: string;
  children: ComponentChildren;
}) {
  return (
    <div class={classes('page', narrow && 'narrow', extra)}>
      <div>{children}</div>
    </div>
  );
}
