import './group.css';
import type { ComponentChildren } from 'preact';
import { Rows } from './rows.tsx';

interface GroupProps {
  id?: string;
  /** Makes the section a region that assistive technology can go to. */
  label?: string;
  title?: ComponentChildren;
  actions?: ComponentChildren;
  hint?: ComponentChildren;
  children?: ComponentChildren;
}

/** A titled section of a `Page`. */
export function Group({ id, label, title, actions, hint, children }: GroupProps) {
  return (
    <section class="group" id={id} aria-label={label}>
      {(title || actions || hint) && (
        <header>
          {title && <h2>{title}</h2>}
          {actions}
          {hint && <small>{hint}</small>}
        </header>
      )}
      {children}
    </section>
  );
}

/** A group of `SettingsRow`s. */
export function SettingsGroup({ children, ...group }: GroupProps) {
  return <Group {...group}>{children && <Rows>{children}</Rows>}</Group>;
}
