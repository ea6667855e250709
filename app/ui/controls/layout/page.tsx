import './page.css';
import type { ComponentChildren, ComponentProps, Ref } from 'preact';
import { classes } from '../classes.ts';

interface PageProps {
  narrow?: boolean;
  class?: string;
  /** The column, and the name it carries. */
  content?: Ref<HTMLDivElement>;
  section?: string;
  /** The ref and the handlers of the element that scrolls. */
  scroller?: ComponentProps<'div'>;
  children: ComponentChildren;
}

/** The scrolling body of a pane: one centred column of groups. */
export function Page({ narrow, class: extra, content, section, scroller, children }: PageProps) {
  return (
    <div class={classes('page', narrow && 'narrow', extra)} {...scroller}>
      <div ref={content} data-section={section}>
        {children}
      </div>
    </div>
  );
}
