import './dialog-actions.css';
import { type ComponentChildren, createPortal } from 'preact';
import { useContext } from 'preact/hooks';
import type { Tone } from '../tone.ts';
import { FooterTarget } from './dialog.tsx';

interface DialogActionsProps {
  /** An empty one keeps its place. */
  message?: string;
  tone?: Tone;
  children: ComponentChildren;
}

/**
 * The buttons that end a dialog or a form, the confirming one last. In a dialog they stand in its footer, outside the
 * content: a submit button names its form by `form`.
 */
export function DialogActions({ message, tone = 'error', children }: DialogActionsProps) {
  const footer = useContext(FooterTarget);
  const actions = (
    <div class="actions">
      <p role="status" class={message ? `tone-${tone}` : undefined} title={message} hidden={message === undefined}>
        {message}
      </p>
      {children}
    </div>
  );
  if (footer === undefined) return <footer>{actions}</footer>;
  return footer && createPortal(actions, footer);
}
