import type { ComponentChildren } from 'preact';
import './identity.css';

interface IdentityProps {
  avatar: ComponentChildren;
  name: string;
  tag?: ComponentChildren;
  action?: ComponentChildren;
  /** The lines under the name. */
  children: ComponentChildren;
}

/** The head of an agent's or a person's page. */
export function Identity({ avatar, name, tag, action, children }: IdentityProps) {
  return (
    <div class="identity">
      {avatar}
      <div class="grow">
        <h2>
          <span dir="auto">{name}</span> {tag}
        </h2>
        {children}
      </div>
      {action}
    </div>
  );
}
