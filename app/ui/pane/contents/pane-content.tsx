import type { ComponentChildren } from 'preact';
import { Centered, EmptyState } from '../../controls/empty-state.tsx';
import { Icon } from '../../controls/icon.tsx';
import type { IconName } from '../../controls/icon-names.ts';
import { Spinner } from '../../controls/spinner.tsx';
import './pane-content.css';

/** What is read in a pane. It takes the focus, so that the keys scroll it. */
export function PaneScroller({ label, children }: { label: string; children: ComponentChildren }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys scroll only what can be focused.
    <section class="pane-scroller" aria-label={label} tabIndex={0}>
      {children}
    </section>
  );
}

export function PaneNote({ text, icon, children }: { text: string; icon?: IconName; children?: ComponentChildren }) {
  return (
    <Centered>
      {icon && <Icon name={icon} size={40} />}
      <EmptyState>{text}</EmptyState>
      {children && <div class="line wrap">{children}</div>}
    </Centered>
  );
}

/** Stands in the place of what has not come. */
export function PaneWaiting({ label, error }: { label: string; error?: string }) {
  return (
    <Centered>
      {error ? (
        <p class="empty-state" role="alert">
          {error}
        </p>
      ) : (
        <Spinner label={label} />
      )}
    </Centered>
  );
}
